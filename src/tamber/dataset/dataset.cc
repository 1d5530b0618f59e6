#include "tamber/dataset/dataset.h"

#include "tamber/dataset/delete.h"
#include "tamber/dataset/fragment.h"
#include "tamber/io/commit/commit.h"
