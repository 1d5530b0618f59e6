// The README knows every setting.
const assert = require('node:assert');
const { readFileSync } = require('node:fs');
const path = require('node:path');
const test = require('node:test');

const read = (file) => readFileSync(path.join(__dirname, '..', file), 'utf8');

test('each setting is explained', () => {
  const settings = read('src/platform/base/settings.h').match(/TAMBER_\w+/g);
  assert(settings.length > 10);
  const readme = read('README.md');
  assert.deepStrictEqual(settings.filter((name) => !readme.includes(`\`${name}\``)), []);
});
