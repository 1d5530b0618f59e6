#include "tamber-table/manifest.h"

#include "tamber-table/index_metadata.h"
