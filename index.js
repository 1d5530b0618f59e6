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
    if (packages[error.message.split(':', 1)[0]]) {
      const all = Object.values(packages).join(' ');
      throw new Error(`Tamber needs packages of Debian: run "apt-get install ${all}" (${error.message})`, { cause: error });
    }
    throw error;
  }
}
const addon = load();

// The addon rejects with errors that have no stack. Here they get one, which tells where the program awaits the call.
function addStack(error) {
  Error.captureStackTrace(error, addStack);
  throw error;
}
const traced = (call) => new Proxy(call, { apply: (_, self, values) => Reflect.apply(call, self, values).catch(addStack) });

// One by one, so that `import { tableAdd } from 'tamber'` finds them.
exports.databaseNew = traced(addon.databaseNew);
exports.databaseTableNames = traced(addon.databaseTableNames);
exports.databaseOpenTable = traced(addon.databaseOpenTable);
exports.databaseDropTable = traced(addon.databaseDropTable);
exports.tableCreate = traced(addon.tableCreate);
exports.tableSearch = traced(addon.tableSearch);
exports.tableCountRows = traced(addon.tableCountRows);
exports.tableAdd = traced(addon.tableAdd);
exports.tableUpdate = traced(addon.tableUpdate);
exports.tableDelete = traced(addon.tableDelete);
exports.tableMergeInsert = traced(addon.tableMergeInsert);
exports.tableSchema = traced(addon.tableSchema);
exports.tableAddColumns = traced(addon.tableAddColumns);
exports.tableAlterColumns = traced(addon.tableAlterColumns);
exports.tableDropColumns = traced(addon.tableDropColumns);
exports.tableCreateScalarIndex = traced(addon.tableCreateScalarIndex);
exports.tableCreateVectorIndex = traced(addon.tableCreateVectorIndex);
exports.tableListIndices = traced(addon.tableListIndices);
exports.tableIndexStats = traced(addon.tableIndexStats);
exports.tableDropIndex = traced(addon.tableDropIndex);
exports.tableCleanupOldVersions = traced(addon.tableCleanupOldVersions);
exports.tableCompactFiles = traced(addon.tableCompactFiles);
