'use strict';

// What JavaScript may do to the addon, and what must not happen then.

const assert = require('node:assert/strict');
const { spawnSync } = require('node:child_process');
const path = require('node:path');
const test = require('node:test');
const { connect, createTable, ipc, tamber, temporaryDirectory } = require('./support');

test('there are 22 functions, each with its name', () => {
  assert.equal(Object.keys(tamber).length, 22);
  assert.equal(tamber.databaseNew.name, 'tamberdb_node::database_new');
  assert.ok(Object.values(tamber).every((value) => typeof value === 'function'));
});

test('wrong arguments throw at the call', async (t) => {
  const database = await connect(t);
  const table = await createTable(database, 't', [{ a: 1 }]);
  const query = { _prefilter: true };
  const cases = [
    [() => tamber.databaseNew(), TypeError, 'not enough arguments'],
    [() => tamber.databaseNew(1, []), TypeError, 'failed to downcast any to string'],
    [() => tamber.databaseNew('x', {}), TypeError, 'failed to downcast any to Array'],
    [() => tamber.databaseNew('x', ['y']), Error, /internal error/],
    [() => tamber.databaseNew('x', [], -1), Error, /value is negative/],
    [() => tamber.databaseNew('x', [], NaN), Error, /too big or NaN/],
    [() => tamber.databaseTableNames(), TypeError, /^failed to downcast object to .*tamberdb_node::JsDatabase/],
    [() => tamber.databaseTableNames.call(table), TypeError, /JsDatabase/],
    [() => tamber.tableSearch.call(database, query, true), TypeError, /tamberdb_node::table::JsTable/],
    [() => tamber.tableSearch.call({}, query, true), TypeError, /JsTable/],
    [() => tamber.tableSearch.call(table, {}, true), TypeError, 'failed to downcast any to boolean'],
    [() => tamber.tableSearch.call(table, { ...query, _limit: 0 }, true), Error, /Limit must be a positive integer/],
    [() => tamber.tableSearch.call(table, { ...query, _limit: null }, true), TypeError, 'failed to downcast any to number'],
    [() => tamber.tableSearch.call(table, { ...query, _queryVector: [1], _nprobes: NaN }, true), Error, '_nprobes: not a valid number'],
    [() => tamber.tableAdd.call(table, Buffer.alloc(0), 'append'), Error, 'Io error: invalid seek to a negative or overflowing position'],
    [() => tamber.tableAdd.call(table, Buffer.alloc(99), 'append'), Error, 'Parser error: Arrow file does not contain correct footer'],
    [() => tamber.tableAdd.call(table, ipc([{ a: 1 }]), 'upsert'), Error, 'invalid write mode upsert'],
    [() => tamber.tableCreate.call(database, 'x', ipc([{ a: 1 }]), 'y'), Error, "Table::create only supports 'overwrite' and 'create' modes"],
    [() => tamber.tableUpdate.call(table, undefined, {}), TypeError, 'failed to downcast any to null'],
    [() => tamber.tableAlterColumns.call(table, [{ path: 'a' }]), Error, "At least one of 'name' or 'nullable' must be provided"],
    [() => tamber.tableDropIndex(), Error, /not implemented/],
    [() => tamber.tableSearch.call(table, { get _limit() { throw new RangeError('mine'); } }, true), RangeError, 'mine'],
  ];
  for (const [call, type, message] of cases)
    assert.throws(call, (error) => error.constructor === type && (message.test?.(error.message) ?? error.message === message), `${call}`);
});

test('what is not there yet says so', async (t) => {
  const table = await createTable(await connect(t), 't', [{ a: 1 }]);
  for (const call of [
    () => tamber.tableMergeInsert.call(table, 'a', true, null, true, false, null, ipc([{ a: 1 }])),
    () => tamber.tableCleanupOldVersions.call(table),
    () => tamber.tableCompactFiles.call(table, {}),
    () => tamber.tableCreateScalarIndex.call(table, 'a', true),
    () => tamber.tableCreateVectorIndex.call(table, {}),
  ])
    await assert.rejects(call, /not supported yet/);
  assert.deepEqual(await tamber.tableListIndices.call(table), []);
  assert.equal(await tamber.tableIndexStats.call(table, 'x'), null);
});

test('a thousand calls at once settle once each', async (t) => {
  const table = await createTable(await connect(t), 't', [{ a: 0 }]);
  const row = ipc([{ a: 1 }]);
  const calls = [];
  for (let i = 0; i < 1000; ++i) calls.push(tamber.tableCountRows.call(table, 'a >= 0'));
  for (let i = 0; i < 100; ++i) calls.push(tamber.tableAdd.call(table, row, 'append'));
  await Promise.all(calls);
  assert.equal(await tamber.tableCountRows.call(table), 101);
});

// Runs a script in a process of its own, with the addon and its helpers at hand.
function run(directory, script) {
  const support = JSON.stringify(path.join(__dirname, 'support'));
  return spawnSync(process.execPath, ['-e', `const { addRows, createTable, search, tamber } = require(${support});
    const directory = ${JSON.stringify(directory)};
    ${script}`], { encoding: 'utf8', timeout: 60_000 });
}

test('the process lives as long as a call, and no longer', (t) => {
  const result = run(temporaryDirectory(t), `
    tamber.databaseNew(directory, []).then((database) => createTable(database, 't', [{ a: 1 }])).then(() => console.log('done'));`);
  assert.deepEqual([result.status, result.stdout], [0, 'done\n'], result.stderr);
});

test('leaving in the middle of calls does no harm', (t) => {
  const directory = temporaryDirectory(t);
  const scripts = {
    exit: `tamber.databaseNew(directory, []).then(async (database) => {
        const table = await createTable(database, 'exit', [{ a: 1 }]);
        for (let i = 0; i < 200; ++i) { search(table); addRows(table, [{ a: i }]); }
        setTimeout(() => process.exit(7), 20);
      });`,
    worker: `const { Worker } = require('node:worker_threads');
      const body = \`const { addRows, createTable, search, tamber } = require(${JSON.stringify(path.join(__dirname, 'support'))});
        tamber.databaseNew(require('node:worker_threads').workerData, []).then(async (database) => {
          const table = await createTable(database, 't' + require('node:worker_threads').threadId, [{ a: 1 }]);
          for (let i = 0; i < 200; ++i) { search(table); addRows(table, [{ a: i }]); }
          setTimeout(() => process.exit(), 10);
        });\`;
      let left = 4;
      for (let i = 0; i < 4; ++i)
        new Worker(body, { eval: true, workerData: directory }).on('exit', () => { if (--left === 0) process.exitCode = 7; });`,
  };
  for (const [name, script] of Object.entries(scripts)) {
    const result = run(directory, script);
    assert.equal(result.status, 7, `${name}: ${result.signal} ${result.stderr}`);
  }
});
