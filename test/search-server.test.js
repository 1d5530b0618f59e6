'use strict';

// The example of a search server, as a browser and a second process use it.

const assert = require('node:assert/strict');
const { execFile, spawn } = require('node:child_process');
const { writeFileSync } = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { promisify } = require('node:util');
const { temporaryDirectory } = require('./support.js');

const program = path.join(__dirname, '..', 'examples', 'search-server.js');

test('a search server finds what a browser and another process write', async (t) => {
  const folder = temporaryDirectory(t);
  const env = { ...process.env, DATA: path.join(folder, 'data'), PORT: 0 };  // any free one
  const server = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  t.after(() => server.kill());
  const [, url] = /(http:\S+)/.exec(await new Promise((resolve) => server.stdout.once('data', resolve)));

  const request = async (path, options) => {
    const response = await fetch(url + path, options);
    return [response.status, await response.json()];
  };
  const ids = async (query) => (await request(`/search?${new URLSearchParams(query)}`))[1].map(({ id }) => id);
  const post = (body) => request('/snippets', { method: 'POST', body });

  assert.match(await (await fetch(url)).text(), /<form>.*name="text"/s);
  assert.deepEqual(await ids({}), []);
  assert.deepEqual(await post(JSON.stringify([
    { id: 'a', text: 'How to grow tomatoes', tags: ['garden'], created: '2001-05-01' },
    { id: 'b', text: 'An old recipe', created: '2001-05-02' },
    { id: 'b', text: "O'Brien's bread with tomatoes and seeds", tags: ["baker's"], created: '2001-06-02' },
  ])), [200, { saved: 2 }]);

  const file = path.join(folder, 'more.json');
  writeFileSync(file, JSON.stringify([{ id: 'c', text: 'Paint the fence', tags: ['garden'], created: null }]));
  await promisify(execFile)(process.execPath, [program, 'add', file], { env });

  assert.deepEqual(await ids({ text: 'tomatoes, grow!' }), ['a', 'b', 'c']);
  assert.deepEqual((await ids({ text: 'fence', tag: 'garden' })), ['c', 'a']);
  assert.deepEqual(await ids({ tag: "baker's" }), ['b']);
  assert.deepEqual(await ids({ tag: "x') OR array_has(tags, 'garden" }), []);
  assert.deepEqual((await ids({ since: '2001-05-15' })).sort(), ['b', 'c']);

  await request("/snippets?id=a", { method: 'DELETE' });
  assert.deepEqual((await ids({})).sort(), ['b', 'c']);
  await post(JSON.stringify(Array.from({ length: 30 }, (_, i) => ({ id: `${i}`, text: '', tags: ['many'], created: i }))));
  assert.deepEqual(await ids({ tag: 'many' }), Array.from({ length: 20 }, (_, i) => `${29 - i}`));  // the newest
  for (const body of ['[{', '[{"id": 1}]', '{}']) assert.equal((await post(body))[0], 400, body);
  for (const since of ['never', '%2B012024-01-01']) assert.equal((await request(`/search?since=${since}`))[0], 400, since);
  assert.equal((await request('/nothing'))[0], 404);

  const { stdout } = await promisify(execFile)(process.execPath, [program, 'tidy'], { env });
  assert.match(stdout, /old versions removed: 0/);
  assert.deepEqual((await ids({ since: '2001-01-01' })).sort(), ['b', 'c']);
});
