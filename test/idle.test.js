'use strict';

// What a process gives back while it does nothing. In a file of its own, because it waits for a minute.

const assert = require('node:assert/strict');
const fs = require('node:fs');
const test = require('node:test');
const { setTimeout: wait } = require('node:timers/promises');
const v8 = require('node:v8');
const vm = require('node:vm');
const { Table, makeVector } = require('apache-arrow');
const { connect, createTable, tamber } = require('./support');

v8.setFlagsFromString('--expose-gc');
const collectGarbage = vm.runInNewContext('gc');
const status = (name) => Number(new RegExp(`^${name}:\\s*(\\d+)`, 'm').exec(fs.readFileSync('/proc/self/status', 'utf8'))[1]);
const memory = () => status('RssAnon') / 1024;

test('after a burst, most threads and memory go within seconds, and the rest after a minute', async (t) => {
  const others = status('Threads');
  const numbers = makeVector(Float64Array.from({ length: 4 << 20 }, Math.random));
  const table = await createTable(await connect(t), 't', new Table({ numbers }));
  const before = memory();
  const threads = () => status('Threads') - others;
  const until = async (done, seconds) => {
    for (const end = Date.now() + 1000 * seconds; !done() && Date.now() < end; await wait(500)) collectGarbage();  // of the results
    assert.ok(done(), `${threads()} threads, and ${memory()} instead of ${before} MiB`);
  };
  await Promise.all(Array.from({ length: 16 }, () => tamber.tableSearch.call(table, { _prefilter: true }, false)));
  assert.ok(memory() > before + 200);
  await until(() => memory() < before + 64 && threads() <= 3 * 8, 30);
  assert.ok(threads() > 0);  // for the next request
  await until(() => threads() === 0, 90);
});
