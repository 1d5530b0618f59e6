'use strict';

const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { setTimeout } = require('node:timers/promises');
const { startManifestStore, startS3 } = require('./servers.js');
const { addRows, createTable, search, tamber, temporaryDirectory } = require('./support');

const cleanUp = async (table, ...args) => (await tamber.tableCleanupOldVersions.call(table, ...args)).metrics;

test('old versions go when they are told to, and take their files along', async (t) => {
  const folder = temporaryDirectory(t);
  const database = await tamber.databaseNew(folder, []);
  const table = await createTable(database, 'items', [{ id: 0 }]);
  for (let id = 1; id < 5; ++id) await addRows(table, [{ id }]);
  await tamber.tableDelete.call(table, 'id < 2');
  const files = () => fs.readdirSync(path.join(folder, 'items.tamber', 'data')).length;
  assert.equal(files(), 5);

  // Two weeks, unless there is a number.
  for (const args of [[], ['0'], [null, 1, 1], [60]])
    assert.deepEqual(await cleanUp(table, ...args), { bytesRemoved: 0, oldVersions: 0 });
  await setTimeout(1200);
  assert.deepEqual(await cleanUp(table, 1), { bytesRemoved: 0, oldVersions: 0 }, 'minutes, not seconds');
  const result = await tamber.tableCleanupOldVersions.call(table, 0);
  assert.deepEqual(Object.keys(result), ['metrics', 'newTable']);
  assert.deepEqual(Object.keys(result.metrics), ['bytesRemoved', 'oldVersions']);
  assert.equal(result.metrics.oldVersions, 5);
  assert.ok(result.metrics.bytesRemoved > 1000);
  assert.equal(files(), 3);
  assert.deepEqual(await search(result.newTable), [{ id: 2 }, { id: 3 }, { id: 4 }]);
  assert.deepEqual(await cleanUp(table, 0, true, true), { bytesRemoved: 0, oldVersions: 0 });

  // Versions that somebody named stay.
  const tags = path.join(folder, 'items.tamber', '_refs', 'tags');
  fs.mkdirSync(tags, { recursive: true });
  fs.writeFileSync(path.join(tags, 'good.json'), '{"version": 6, "manifestSize": 1}');
  await tamber.tableDelete.call(table, 'id = 2');
  await assert.rejects(cleanUp(table, 0, false, true), /1 tagged version\(s\) have been marked for cleanup.*"good": 6/);
  assert.equal((await cleanUp(table, 0)).oldVersions, 0);
  assert.equal(files(), 3);
});

test('a table that others changed and cleaned up goes on', async (t) => {
  const folder = temporaryDirectory(t);
  const open = async () => tamber.databaseOpenTable.call(await tamber.databaseNew(folder, []), 'items');
  await createTable(await tamber.databaseNew(folder, []), 'items', Array.from({ length: 10 }, (_, id) => ({ id, n: 0 })));
  const [reader, remover, updater, other] = [await open(), await open(), await open(), await open()];
  await tamber.tableDelete.call(other, 'id < 3');
  await tamber.tableUpdate.call(other, 'id >= 3', { n: '1' });
  assert.equal((await cleanUp(other, 0)).oldVersions, 2);

  assert.equal((await search(reader, { _filter: 'n = 1' })).length, 7);
  // Nobody can tell any longer what changed, so both look again before they write.
  await tamber.tableDelete.call(remover, 'id < 4');
  await tamber.tableUpdate.call(updater, 'id < 5', { n: 'n + 1' });
  const rows = (await search(await open())).sort((a, b) => a.id - b.id);
  assert.deepEqual(rows, [4, 5, 6, 7, 8, 9].map((id) => ({ id, n: id === 4 ? 2 : 1 })));
});

// Writers and readers can't be kept out there: a slow one may still want to follow or to read a version of the last
// minutes. So those stay until the caller knows that nobody does.
for (const [name, start] of [['s3', startS3], ['s3+ddb', startManifestStore]])
  test(`${name}: old versions go from a bucket`, async (t) => {
    const { options, uri } = await start(t);
    const table = await createTable(await tamber.databaseNew(uri, options), 'items', [{ id: 0 }]);
    const other = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 'items');
    for (const id of [1, 2]) await addRows(table, [{ id }]);
    await tamber.tableDelete.call(table, 'id = 0');
    assert.equal((await cleanUp(table, 0)).oldVersions, 0);
    assert.equal((await cleanUp(table, 0, true)).oldVersions, 3);
    assert.deepEqual(await search(other), [{ id: 1 }, { id: 2 }]);
    await addRows(other, [{ id: 3 }]);
    assert.deepEqual(await search(await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 'items')), [{ id: 1 }, { id: 2 }, { id: 3 }]);
  });
