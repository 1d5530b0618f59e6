'use strict';

// What a process gives back when it is no longer needed: files, threads, memory.

const assert = require('node:assert/strict');
const fs = require('node:fs');
const test = require('node:test');
const { setTimeout: wait } = require('node:timers/promises');
const v8 = require('node:v8');
const vm = require('node:vm');
const { addRows, connect, createTable, search, tamber } = require('./support');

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

test('threads and memory that a burst of work needed go, while a little work goes on', async (t) => {
  const database = await connect(t);
  const table = await createTable(database, 'burst', [{ text: 'x'.repeat(1000) }]);
  const threads = () =>
    each('/proc/self/task', (folder) => fs.readFileSync(`${folder}/comm`, 'utf8')).filter((name) => name === 'tamber-job\n').length;
  const resident = () => Number(/^VmRSS:\s*(\d+)/m.exec(fs.readFileSync('/proc/self/status', 'utf8'))[1]) / 1024;
  await addRows(table, Array.from({ length: 50_000 }, (_, i) => ({ text: `${i}`.padEnd(1000) })));
  const read = () => tamber.tableSearch.call(table, { _prefilter: true }, false);
  // Counted all the time, since they may end before a busy machine gets round to it.
  let busyThreads = 0;
  const watch = setInterval(() => (busyThreads = Math.max(busyThreads, threads())), 1);
  for (let end = Date.now() + 120_000; busyThreads < 5 && Date.now() < end; ) await Promise.all(Array.from({ length: 6 }, read));
  clearInterval(watch);
  v8.setFlagsFromString('--expose-gc');
  vm.runInNewContext('gc')();  // the results are not needed any more
  const busyMemory = resident();
  assert.ok(busyThreads > 4);
  // A busy machine takes longer to do this little work, and needs more threads for it.
  const many = () => threads() > busyThreads / 2 || resident() > busyMemory - 100;
  for (let end = Date.now() + 120_000; many() && Date.now() < end; await wait(50)) await tamber.tableCountRows.call(table, null);
  assert.ok(!many(), `${threads()} of ${busyThreads} threads and ${resident()} of ${busyMemory} MiB are left`);
});
