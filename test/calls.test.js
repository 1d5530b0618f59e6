'use strict';

// What JavaScript may do to the addon, and what must not happen then.

const assert = require('node:assert/strict');
const { spawn, spawnSync } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const duckdb = require('@duckdb/node-bindings');
const { addRows, connect, createTable, ipc, search, tamber, temporaryDirectory } = require('./support');

test('there are 22 functions, each with its name', () => {
  assert.equal(Object.keys(tamber).length, 22);
  assert.equal(tamber.databaseNew.name, 'tamberdb_node::database_new');
  assert.ok(Object.values(tamber).every((value) => typeof value === 'function'));
});

test('a rejection tells where the program awaited the call', async (t) => {
  const database = await connect(t);
  async function openNotes() {
    await tamber.databaseOpenTable.call(database, 'notes');
  }
  await assert.rejects(openNotes(), ({ stack }) => stack.includes("Table 'notes' was not found") && stack.includes('at async openNotes'));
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
    [() => tamber.tableSearch.call(duckdb.create_config(), query, true), TypeError, /JsTable/],
    [() => tamber.tableSearch.call(table, {}, true), TypeError, 'failed to downcast any to boolean'],
    [() => tamber.tableSearch.call(table, { ...query, _limit: 0 }, true), Error, /Limit must be a positive integer/],
    [() => tamber.tableSearch.call(table, { ...query, _limit: NaN }, true), Error, /Limit must be a positive integer/],
    [() => tamber.tableCleanupOldVersions.call(table, NaN), Error, /the age is out of range/],
    [() => tamber.tableSearch.call(table, { ...query, _limit: null }, true), TypeError, 'failed to downcast any to number'],
    [() => tamber.tableSearch.call(table, { ...query, _queryVector: [1], _nprobes: NaN }, true), Error, '_nprobes: not a valid number'],
    [() => tamber.tableSearch.call(table, { ...query, _queryVector: new Array(2 ** 32 - 1) }, true), Error, /internal error/],
    [() => tamber.tableAdd.call(table, 1, 2), TypeError, 'failed to downcast any to Buffer'],
    [() => tamber.tableAdd.call(table, Buffer.alloc(99)), TypeError, 'not enough arguments'],
    [() => tamber.tableAdd.call(table, Buffer.alloc(0), 'append'), Error, 'Io error: invalid seek to a negative or overflowing position'],
    [() => tamber.tableAdd.call(table, Buffer.alloc(99), 'append'), Error, 'Parser error: Arrow file does not contain correct footer'],
    [() => tamber.tableAdd.call(table, ipc([{ a: 1 }]), 'upsert'), Error, 'invalid write mode upsert'],
    [() => tamber.tableCreate.call(database, 'x', ipc([{ a: 1 }]), 'y'), Error, "Table::create only supports 'overwrite' and 'create' modes"],
    [() => tamber.tableUpdate.call(table, undefined, {}), TypeError, 'failed to downcast any to null'],
    [() => tamber.tableAlterColumns.call(table, [{ path: 'a' }]), Error, "At least one of 'name' or 'nullable' must be provided"],
    [() => tamber.tableCreateVectorIndex.call(table, { index_name: 'x' }), Error, 'Setting the index_name is no longer supported'],
    [() => tamber.tableCreateVectorIndex.call(table, { metric_type: 'X' }), Error, "Invalid argument error: Metric type 'X' is not supported"],
    [() => tamber.tableCreateVectorIndex.call(table, { num_partitions: 0 }), Error, 'num_partitions: must be > 0'],
    [() => tamber.tableCompactFiles.call(table, { materializeDeletions: 1 }), TypeError, 'failed to downcast any to boolean'],
    [() => tamber.tableCompactFiles.call(table, { numThreads: null }), TypeError, 'failed to downcast any to number'],
    [() => tamber.tableDropIndex(), Error, /not implemented/],
    [() => tamber.tableCleanupOldVersions.call(table, Infinity), Error, /internal error/],
    [() => tamber.tableSearch.call(table, { get _limit() { throw new RangeError('mine'); } }, true), RangeError, 'mine'],
  ];
  for (const [call, type, message] of cases)
    assert.throws(call, (error) => error.constructor === type && (message.test?.(error.message) ?? error.message === message), `${call}`);
});

test('a table without indexes says so', async (t) => {
  const table = await createTable(await connect(t), 't', [{ a: 1 }]);
  assert.deepEqual(await tamber.tableListIndices.call(table), []);
  assert.equal(await tamber.tableIndexStats.call(table, 'x'), null);
});

test('a damaged buffer is refused, or becomes a table that can be read', async () => {
  const database = await tamber.databaseNew('memory:///', []);
  const good = ipc([{ id: 1, name: 'é', list: [1, 2] }, { id: 2, name: null, list: null }]);
  let state = 5;
  const random = (below) => (state = (state * 48271) % 2147483647) % below;
  let refused = 0;
  for (let round = 0; round < 1500; ++round) {
    const bytes = Buffer.from(good);
    for (let i = random(3); i >= 0; --i) bytes[random(bytes.length)] = [0, 255, random(256)][random(3)];
    let created;
    try {
      created = tamber.tableCreate.call(database, 't', bytes, 'overwrite');
    } catch {
      ++refused;
      continue;
    }
    await created.catch(() => {});
    await tamber.tableSearch.call(await tamber.databaseOpenTable.call(database, 't'), { _prefilter: true }, true);
  }
  assert.ok(refused > 100);
});

test('thousands of calls at once settle once each, on few threads', async (t) => {
  const table = await createTable(await connect(t), 't', [{ a: 0 }]);
  const row = ipc([{ a: 1 }]);
  const calls = [];
  for (let i = 0; i < 3000; ++i) calls.push(tamber.tableCountRows.call(table, i % 10 ? null : 'a >= 0'));
  for (let i = 0; i < 100; ++i) calls.push(tamber.tableAdd.call(table, row, 'append'));
  const threads = () => fs.readdirSync('/proc/self/task').length;
  let most = 0;
  const watch = setInterval(() => (most = Math.max(most, threads())), 1);
  await Promise.all(calls);
  clearInterval(watch);
  assert.equal(await tamber.tableCountRows.call(table), 101);
  assert.ok(most > 0 && most < 200 + 16 * os.cpus().length, `${most} threads`);
});

// Runs a script in a process of its own, with the addon and its helpers at hand.
function run(directory, script) {
  const support = JSON.stringify(path.join(__dirname, 'support'));
  return spawnSync(process.execPath, ['-e', `const { addRows, createTable, search, tamber } = require(${support});
    const directory = ${JSON.stringify(directory)};
    ${script}`], { encoding: 'utf8', timeout: 600_000 });
}

test('a processor that lacks instructions is told so', () => {
  const result = spawnSync(process.execPath, ['-e', `
    const fs = require('node:fs'), read = fs.readFileSync;
    fs.readFileSync = (file, ...rest) => file === '/proc/cpuinfo' ? 'flags : fpu sse2 avx f16c' : read(file, ...rest);
    try { require(${JSON.stringify(path.join(__dirname, '..'))}); } catch (error) { console.log(error.message); }`],
    { encoding: 'utf8' });
  assert.match(result.stdout, /AVX2; this one lacks avx2, bmi2, fma/, result.stderr);
});

test('settings may come after the addon, but before the first call', (t) => {
  const result = run(temporaryDirectory(t), `
    process.env.TAMBER_LOG = 'tamber::query=debug';
    tamber.databaseNew(directory, []).then(async (database) => search(await createTable(database, 't', [{ a: 1 }])));`);
  assert.match(result.stderr, /debug tamber::query: query 1:/);
});

test('two copies of the addon live in one process', async (t) => {
  const directory = temporaryDirectory(t);
  const copy = path.join(directory, 'copy.node');
  fs.copyFileSync(path.join(__dirname, '../build/release/tamber.node'), copy);
  const result = run(directory, `
    const other = require(${JSON.stringify(copy)});
    Promise.all([tamber, other].map((addon) => addon.databaseNew(directory, []))).then(async ([database, second]) => {
      await createTable(database, 't', [{ a: 1 }]);
      console.log(await other.tableCountRows.call(await other.databaseOpenTable.call(second, 't')));
      try { other.databaseTableNames.call(database); } catch (error) { console.log(error.name); }
    });`);
  assert.deepEqual([result.status, result.stdout], [0, '1\nTypeError\n'], result.stderr);
});

test('tables that nobody holds any more go before memory runs out', (t) => {
  const result = run(temporaryDirectory(t), `
    const row = Object.fromEntries(Array.from({ length: 1500 }, (_, i) => ['column' + i, i]));
    tamber.databaseNew('memory:///', []).then(async (database) => {
      await createTable(database, 't', [row]);
      for (let i = 0; i < 400; ++i)
        await tamber.tableCountRows.call(await tamber.databaseOpenTable.call(database, 't'), 'column7 > 1');
      console.log(process.memoryUsage().rss >> 20);
    });`);
  assert.ok(result.status === 0 && Number(result.stdout) < 400, result.stdout + result.stderr);
});

test('two processes change one table, and no change is lost', async (t) => {
  const directory = temporaryDirectory(t);
  const database = await tamber.databaseNew(directory, []);
  const table = await createTable(database, 't', [{ id: 0, count: 0 }]);
  const changes = (table) => Array.from({ length: 20 }, () => [
    addRows(table, [{ id: 1, count: 0 }]),
    tamber.tableUpdate.call(table, 'id = 0', { count: 'count + 1' }),
  ]).flat();
  const other = spawn(process.execPath, ['-e', `const { addRows, tamber } = require(${JSON.stringify(path.join(__dirname, 'support'))});
    tamber.databaseNew(${JSON.stringify(directory)}, []).then(async (database) => {
      const table = await tamber.databaseOpenTable.call(database, 't');
      process.send('ready');
      await Promise.all((${changes})(table));
      process.disconnect();
    });`], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const ended = once(other, 'exit');
  await once(other, 'message');
  await Promise.all(changes(table));
  assert.deepEqual(await ended, [0, null]);
  const result = await tamber.databaseOpenTable.call(database, 't');
  assert.deepEqual(await search(result, { _filter: 'id = 0' }), [{ id: 0, count: 40 }]);
  assert.equal(await tamber.tableCountRows.call(result, 'id = 1'), 40);
});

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
          require('node:worker_threads').parentPort.postMessage('busy');
          if (require('node:worker_threads').threadId % 2) setTimeout(() => process.exit(), 10);
        });\`;
      let left = 4;
      for (let i = 0; i < 4; ++i) {
        const worker = new Worker(body, { eval: true, workerData: directory });
        worker.on('message', () => { if (worker.threadId % 2 === 0) setTimeout(() => worker.terminate(), 10); });
        worker.on('exit', () => { if (--left === 0) process.exitCode = 7; });
      }`,
  };
  for (const [name, script] of Object.entries(scripts)) {
    const result = run(directory, script);
    assert.equal(result.status, 7, `${name}: ${result.signal} ${result.stderr}`);
  }
});
