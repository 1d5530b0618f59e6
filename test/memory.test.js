'use strict';

// What a process gives back when it is no longer needed: files, threads, memory.

const assert = require('node:assert/strict');
const { execFile } = require('node:child_process');
const fs = require('node:fs');
const test = require('node:test');
const { setTimeout: wait } = require('node:timers/promises');
const { promisify } = require('node:util');
const v8 = require('node:v8');
const vm = require('node:vm');
const { Field, FixedSizeList, Float32, makeVector, Table, vectorFromArray } = require('apache-arrow');
const { addRows, connect, createTable, search, tamber, temporaryDirectory } = require('./support');

v8.setFlagsFromString('--expose-gc');
const collectGarbage = vm.runInNewContext('gc');
const resident = () => Number(/^VmRSS:\s*(\d+)/m.exec(fs.readFileSync('/proc/self/status', 'utf8'))[1]) / 1024;

// What each entry of a folder below /proc/self says, without those that are gone meanwhile.
const each = (folder, read) =>
  fs.readdirSync(folder).flatMap((name) => {
    try {
      return [read(`${folder}/${name}`)];
    } catch {
      return [];
    }
  });
const deletedFiles = (part) =>
  each('/proc/self/fd', fs.readlinkSync).filter((link) => link.includes(part) && link.endsWith('(deleted)'));

test('the files of replaced indexes and dropped tables are closed', async (t) => {
  const database = await connect(t);
  const rows = Array.from({ length: 1000 }, (_, i) => ({ x: i, y: i % 10 }));
  const table = await createTable(database, 'replaced', rows);
  for (let round = 0; round < 5; ++round) {
    await tamber.tableCreateScalarIndex.call(table, 'x', true);
    assert.equal((await search(table, { _filter: 'x = 5' })).length, 1);
    await tamber.tableDelete.call(table, `x = ${100 + round}`);
    await tamber.tableCompactFiles.call(table, { materializeDeletionsThreshold: 0 });
    assert.equal((await search(table, { _filter: 'x = 6' })).length, 1);
    await tamber.tableCleanupOldVersions.call(table, 0, false, false);
  }
  assert.deepEqual(deletedFiles('replaced'), []);
  await tamber.databaseDropTable.call(database, 'replaced');
  assert.deepEqual(deletedFiles('replaced'), []);
});

test('a table that read an old version for long closes its files with the next one', async (t) => {
  const folder = temporaryDirectory(t);
  const upkeep = await createTable(await tamber.databaseNew(folder, [], 0), 'late', Array.from({ length: 1000 }, (_, x) => ({ x })));
  await tamber.tableCreateScalarIndex.call(upkeep, 'x', true);
  const late = await tamber.databaseOpenTable.call(await tamber.databaseNew(folder, []), 'late');
  await tamber.tableCreateScalarIndex.call(upkeep, 'x', true);
  assert.equal((await search(late, { _filter: 'x = 5' })).length, 1);  // with the old index
  await tamber.tableCleanupOldVersions.call(upkeep, 0);
  await addRows(late, [{ x: 1000 }]);
  assert.deepEqual(deletedFiles('late'), []);
});

test('the files of a table that another process has made anew are closed', async (t) => {
  const folder = temporaryDirectory(t);
  const program = `(async () => {
    const { createTable, tamber } = require('./support');
    const database = await tamber.databaseNew(process.argv[1], []);
    await tamber.databaseDropTable.call(database, 'anew').catch(() => {});
    const table = await createTable(database, 'anew', Array.from({ length: 1000 }, (_, x) => ({ x })));
    await tamber.tableCreateScalarIndex.call(table, 'x', true);
  })()`;
  const make = () => promisify(execFile)(process.execPath, ['-e', program, folder], { cwd: __dirname });
  await make();
  const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(folder, [], 0), 'anew');
  for (let round = 0; round < 3; ++round) {
    assert.equal((await search(table, { _filter: 'x = 5' })).length, 1);
    assert.deepEqual(deletedFiles('anew'), []);
    await make();
  }
});

test('threads and memory that a burst of work needed go, while a little work goes on', async (t) => {
  const database = await connect(t);
  const table = await createTable(database, 'burst', [{ text: 'x'.repeat(1000) }]);
  const threads = () =>
    each('/proc/self/task', (folder) => fs.readFileSync(`${folder}/comm`, 'utf8')).filter((name) => name === 'tamber-job\n').length;
  await addRows(table, Array.from({ length: 50_000 }, (_, i) => ({ text: `${i}`.padEnd(1000) })));
  const read = () => tamber.tableSearch.call(table, { _prefilter: true }, false);
  // Counted all the time, since they may end before a busy machine gets round to it.
  let busyThreads = 0;
  const watch = setInterval(() => (busyThreads = Math.max(busyThreads, threads())), 1);
  for (let end = Date.now() + 120_000; busyThreads < 5 && Date.now() < end; ) await Promise.all(Array.from({ length: 6 }, read));
  clearInterval(watch);
  collectGarbage();  // the results are not needed any more
  const busyMemory = resident();
  assert.ok(busyThreads > 4);
  // A busy machine takes longer to do this little work, and needs more threads for it. Some 400 MiB are left, and at least
  // 100 more if the blocks that the addon keeps for reuse stay.
  const many = () => threads() > busyThreads / 2 || resident() > 500;
  for (let end = Date.now() + 120_000; many() && Date.now() < end; await wait(50)) await tamber.tableCountRows.call(table, null);
  assert.ok(!many(), `${threads()} of ${busyThreads} threads and ${resident()} of ${busyMemory} MiB are left`);
});

test('calls with a wrong argument keep nothing of their database', async () => {
  // What a database of 64 MiB in memory leaves behind.
  const left = async (use, enough) => {
    await (async () => {
      const database = await tamber.databaseNew('memory:///', []);
      const numbers = makeVector(Float64Array.from({ length: 8 << 20 }, Math.random));
      use(database, await createTable(database, 't', new Table({ numbers })));
    })();
    for (let end = Date.now() + 10_000; Date.now() < end && resident() > enough; await wait(100)) collectGarbage();
    return resident();
  };
  const before = await left(() => {}, 0);
  const after = await left((database, table) => {
    for (const call of [tamber.databaseOpenTable, tamber.databaseDropTable])
      assert.throws(() => call.call(database), /not enough arguments/);
    for (const call of [tamber.tableIndexStats, tamber.tableSchema])
      assert.throws(() => call.call(table), /not enough arguments/);
  }, before + 32);
  assert.ok(after < before + 32, `${after} instead of ${before} MiB`);
});

test('many searches at once leave files to the program around them', async (t) => {
  const folder = temporaryDirectory(t);
  const vector = new FixedSizeList(2, new Field('item', new Float32()));
  const row = (id) => new Table({ id: vectorFromArray([id]), vector: vectorFromArray([[id, 0]], vector) });
  const table = await createTable(await tamber.databaseNew(folder, []), 't', row(0));
  for (let id = 1; id < 40; ++id) await addRows(table, row(id));
  const program = async () => {
    const fs = require('node:fs');
    const tamber = require('.');
    const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(process.argv[1], []), 't');
    let most = 0;
    const watch = setInterval(() => (most = Math.max(most, fs.readdirSync('/proc/self/fd').length)), 1);
    const find = (_, id) => tamber.tableSearch.call(table, { _prefilter: true, _filter: `id = ${id}` }, false);
    await Promise.all(Array.from({ length: 100 }, find));
    // The rows that are found lie in all files.
    const nearest = { _prefilter: true, _queryVector: [0, 0], _nprobes: 1, _limit: 40 };
    await Promise.all(Array.from({ length: 100 }, () => tamber.tableSearch.call(table, nearest, false)));
    clearInterval(watch);
    console.log(most);
  };
  const limited = ['-c', 'ulimit -n 256 && exec "$@"', 'sh', process.execPath, '-e', `(${program})()`, folder];
  const { stdout } = await promisify(execFile)('sh', limited, { cwd: `${__dirname}/..` });
  assert.ok(Number(stdout) < 128, `${stdout.trim()} files were open`);
});

test('columns that were added one by one need few open files', async (t) => {
  const folder = temporaryDirectory(t);
  const table = await createTable(await tamber.databaseNew(folder, []), 't', [{ id: 0 }]);
  for (let id = 1; id < 20; ++id) await addRows(table, [{ id }]);
  for (let i = 0; i < 15; ++i) await tamber.tableAddColumns.call(table, [{ name: `c${i}`, valueSql: `id + ${i}` }]);
  const program = async () => {
    const tamber = require('.');
    const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(process.argv[1], []), 't');
    await Promise.all(Array.from({ length: 20 }, () => tamber.tableSearch.call(table, { _prefilter: true }, false)));
    await tamber.tableCompactFiles.call(table, {});
    console.log(await tamber.tableCountRows.call(table, 'c14 = id + 14'));
  };
  const limited = ['-c', 'ulimit -n 256 && exec "$@"', 'sh', process.execPath, '-e', `(${program})()`, folder];
  const { stdout } = await promisify(execFile)('sh', limited, { cwd: `${__dirname}/..` });
  assert.equal(stdout, '20\n');
});

test('a compaction does not hold a whole index of long texts in memory', async (t) => {
  const table = await createTable(await connect(t), 't', new Table({ id: makeVector(Int32Array.from({ length: 40_000 }, (_, i) => i)) }));
  await tamber.tableAddColumns.call(table, [{ name: 'text', valueSql: `concat('${'x'.repeat(30_000)}', CAST(id % 10 AS string))` }]);
  await tamber.tableCreateScalarIndex.call(table, 'text', true);
  await tamber.tableDelete.call(table, 'id % 5 = 0');
  fs.writeFileSync('/proc/self/clear_refs', '5');  // forgets the peak
  await tamber.tableCompactFiles.call(table, {});
  const peak = Number(/^VmHWM:\s*(\d+)/m.exec(fs.readFileSync('/proc/self/status', 'utf8'))[1]) / 1024;
  assert.ok(peak < 2000, `${peak} MiB`);
  assert.equal((await tamber.tableIndexStats.call(table, 'text_idx')).numIndexedRows, 32_000);
});
