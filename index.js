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

module.exports = require('./build/release/tamber.node');
