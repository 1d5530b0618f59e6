'use strict';

const assert = require('node:assert/strict');
const { execFileSync } = require('node:child_process');
const path = require('node:path');
const test = require('node:test');
const { temporaryDirectory } = require('./support.js');

// `scripts/build.sh example` builds it as a project that uses the library.
test('the C++ example searches, changes and restores its documents', (t) => {
  const program = path.join(__dirname, '..', 'build', 'example', 'documents');
  const env = { ...process.env, TMPDIR: temporaryDirectory(t) };
  assert.equal(execFileSync(program, { encoding: 'utf8', env }), `\
About soup: The fisherman, Onion soup
Like a night of moon and stars: Evening sky, First telescope
About soup, and like a day at the harbour: The fisherman, Small boats
Version 4 has lost 2 documents
All: Onion soup, Small boats, THE FISHERMAN
All again: Onion soup, Small boats, Evening sky, The fisherman, First telescope
`);
});
