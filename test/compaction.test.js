'use strict';

const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { addRows, createTable, search, tamber, temporaryDirectory } = require('./support');

test('many small adds become one file, and nothing else changes', async (t) => {
  const directory = temporaryDirectory(t);
  const rows = (from, count) => Array.from({ length: count }, (_, i) => ({ id: from + i, name: `n${(from + i) % 9}` }));
  const table = await createTable(await tamber.databaseNew(directory, []), 't', rows(0, 100));
  await tamber.tableCreateScalarIndex.call(table, 'name', false);
  for (let i = 0; i < 20; ++i) await addRows(table, rows(100 + 10 * i, 10));
  await tamber.tableDelete.call(table, 'id % 4 = 1');

  const ask = async (table) => [
    (await search(table)).sort((a, b) => a.id - b.id),
    (await search(table, { _filter: "name = 'n3'", _select: ['id'] })).map(({ id }) => id).sort((a, b) => a - b),
  ];
  const before = await ask(table);
  const files = () => fs.readdirSync(path.join(directory, 't.tamber', 'data')).length;
  const filesBefore = files();
  const { metrics, newTable } = await tamber.tableCompactFiles.call(table, {});
  // The rows that the index has stay apart from those that it lacks.
  assert.deepEqual(metrics, { fragmentsRemoved: 21, fragmentsAdded: 2, filesRemoved: 42, filesAdded: 2 });
  assert.equal(files(), filesBefore + 2);
  assert.deepEqual(await ask(table), before);
  assert.deepEqual(await ask(newTable), before);
  assert.equal((await tamber.tableIndexStats.call(table, 'name_idx')).numIndexedRows, 75);

  // With its old versions gone, the table is as if all had been added at once.
  await tamber.tableCleanupOldVersions.call(table, 0);
  assert.equal(files(), 2);
  assert.deepEqual(await ask(table), before);
  const size = (name) =>
    fs.readdirSync(path.join(directory, name), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .reduce((sum, entry) => sum + fs.statSync(path.join(entry.parentPath ?? entry.path, entry.name)).size, 0);
  const fresh = await createTable(await tamber.databaseNew(directory, []), 'fresh', before[0]);
  await tamber.tableCreateScalarIndex.call(fresh, 'name', false);
  assert.ok(size('t.tamber') < 1.2 * size('fresh.tamber') + 4000, `${size('t.tamber')} and ${size('fresh.tamber')} bytes`);

  const again = await tamber.tableCompactFiles.call(table, { targetRowsPerFragment: 1, numThreads: 0 });
  assert.deepEqual(again.metrics, { fragmentsRemoved: 0, fragmentsAdded: 0, filesRemoved: 0, filesAdded: 0 });
});
