'use strict';

const fs = require('node:fs');

// The addon's first instruction may already be one that an older processor doesn't know.
function missingInstructions() {
  let flags;
  try {
    flags = /^flags\s*:(.*)$/m.exec(fs.readFileSync('/proc/cpuinfo', 'utf8'));
  } catch {}
  const known = flags && new Set(flags[1].split(' '));
  return known ? ['avx2', 'bmi2', 'f16c', 'fma'].filter((name) => !known.has(name)) : [];
}

const missing = missingInstructions();
if (missing.length > 0) throw new Error(`Tamber needs a processor with AVX2; this one lacks ${missing.join(', ')}`);

// The libraries that the addon is linked with, and Debian's packages of them.
const packages = {
  'libcurl-gnutls.so.4': 'libcurl3-gnutls',
  'libfmt.so.9': 'libfmt9',
  'libgnutls.so.30': 'libgnutls30',
  'liblz4.so.1': 'liblz4-1',
  'libprotobuf.so.32': 'libprotobuf32',
  'libpugixml.so.1': 'libpugixml1v5',
  'libre2.so.9': 'libre2-9',
  'libstemmer.so.0d': 'libstemmer0d',
  'libutf8proc.so.2': 'libutf8proc2',
  'libzstd.so.1': 'libzstd1',
};

function load() {
  try {
    return require('./build/release/tamber.node');
  } catch (error) {
    if (error.code === 'MODULE_NOT_FOUND')
      throw new Error(`Tamber is not built yet: run "npm run build" in ${__dirname}`, { cause: error });
    const missing = packages[error.message.split(':', 1)[0]];
    if (missing) throw new Error(`Tamber needs the Debian package ${missing}: ${error.message}`, { cause: error });
    throw error;
  }
}
const addon = load();

// One by one, so that `import { tableAdd } from 'tamber'` finds them.
exports.databaseNew = addon.databaseNew;
exports.databaseTableNames = addon.databaseTableNames;
exports.databaseOpenTable = addon.databaseOpenTable;
exports.databaseDropTable = addon.databaseDropTable;
exports.tableCreate = addon.tableCreate;
exports.tableSearch = addon.tableSearch;
exports.tableCountRows = addon.tableCountRows;
exports.tableAdd = addon.tableAdd;
exports.tableUpdate = addon.tableUpdate;
exports.tableDelete = addon.tableDelete;
exports.tableMergeInsert = addon.tableMergeInsert;
exports.tableSchema = addon.tableSchema;
exports.tableAddColumns = addon.tableAddColumns;
exports.tableAlterColumns = addon.tableAlterColumns;
exports.tableDropColumns = addon.tableDropColumns;
exports.tableCreateScalarIndex = addon.tableCreateScalarIndex;
exports.tableCreateVectorIndex = addon.tableCreateVectorIndex;
exports.tableListIndices = addon.tableListIndices;
exports.tableIndexStats = addon.tableIndexStats;
exports.tableDropIndex = addon.tableDropIndex;
exports.tableCleanupOldVersions = addon.tableCleanupOldVersions;
exports.tableCompactFiles = addon.tableCompactFiles;
