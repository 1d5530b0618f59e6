// Adding rows: all at once, beside writing the same bytes to a plain file and beside DuckDB; and one by one.
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeSync } from 'node:fs';
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, items, scaled, tamber } from './support.mjs';

const rows = scaled(1_000_000);
const bytes = ipc(items(rows, 128));
const database = await tamber.databaseNew(directory, []);

// The rows are in its memory already, so that what JavaScript costs doesn't count.
const duckdb = await (await DuckDBInstance.create()).connect();
await duckdb.run(`CREATE TABLE items AS SELECT i::INTEGER AS id, 'item ' || hash(i) % 1000000000 AS name,
  list_transform(range(128), lambda x: random())::FLOAT[128] AS vector FROM range(${rows}) t(i)`);

// Each round begins with an empty folder, so that old files release their page cache.
const folder = path.join(directory, 'new');
const emptied = (write) => async () => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  await write();
};
await comparePairs(`${rows} rows of a 128-float vector, an id and a short text`, {
  'add and sync': emptied(async () => {
    await tamber.tableCreate.call(await tamber.databaseNew(folder, []), 'items', bytes, 'create');
  }),
  'DuckDB, from its memory to its file': emptied(async () => {
    await duckdb.run(`ATTACH '${folder}/items.duckdb' AS file`);
    await duckdb.run('CREATE TABLE file.items AS SELECT * FROM items');
    await duckdb.run('DETACH file');
  }),
  'write and sync a plain file': emptied(() => {
    const file = openSync(path.join(folder, 'plain'), 'w');
    for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at);
    fsyncSync(file);
    closeSync(file);
  }),
}, { rounds: 5 });

// Prints the longest time that `work` blocks the event loop.
async function longestWait(title, work) {
  let last = performance.now(), longest = 0, done = false;
  const measure = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (!done) setImmediate(measure);
  };
  measure();
  await work();
  done = true;
  measure();
  console.log(`  ${title.padEnd(44)} ${longest.toFixed(1).padStart(9)} ms`);
}
console.log('The event loop waits at most');
const table = await tamber.tableCreate.call(database, 'items', bytes, 'create');
await longestWait('while JavaScript copies the rows', () => Buffer.from(bytes));
await longestWait('while they are added', () => tamber.tableAdd.call(table, bytes, 'overwrite'));
await longestWait('while they are read', () => tamber.tableSearch.call(table, { _prefilter: true }, false));

const one = ipc(items(1, 128));
const young = await tamber.tableCreate.call(database, 'young', one, 'create');
const old = await tamber.tableCreate.call(database, 'old', one, 'create');
for (let i = 0; i < scaled(1000); ++i) await tamber.tableAdd.call(old, one, 'append');
await comparePairs('One row more', {
  'after 1,000 versions': () => tamber.tableAdd.call(old, one, 'append'),
  'after few': () => tamber.tableAdd.call(young, one, 'append'),
}, { rounds: 51 });
