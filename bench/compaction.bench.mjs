// Compaction beside copying the same bytes, and reading a table of many small files before and after it.
import { closeSync, cpSync, fsyncSync, openSync, readdirSync, readFileSync, rmSync, writeSync } from 'node:fs';
import path from 'node:path';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, items, scaled, tamber } from './support.mjs';

const rows = scaled(500_000), adds = 50;
const small = ipc(items(rows / adds, 128));
const given = path.join(directory, 'given'), folder = path.join(directory, 'new');
const table = await tamber.tableCreate.call(await tamber.databaseNew(given, []), 'items', small, 'create');
for (let i = 1; i < adds; ++i) await tamber.tableAdd.call(table, small, 'append');

async function timed(work) {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}
const data = path.join(given, 'items.tamber', 'data');
await comparePairs(`${rows} rows of a 128-float vector, an id and a short text, in ${adds} files`, {
  'compact and sync': async () => {
    rmSync(folder, { recursive: true, force: true });
    cpSync(given, folder, { recursive: true });
    const copy = await tamber.databaseOpenTable.call(await tamber.databaseNew(folder, []), 'items');
    return timed(() => tamber.tableCompactFiles.call(copy, {}));
  },
  'copy and sync': async () => {
    rmSync(folder, { recursive: true, force: true });
    return timed(() => {
      const file = openSync(folder, 'w');
      for (const name of readdirSync(data)) {
        const bytes = readFileSync(path.join(data, name));
        for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at);
      }
      fsyncSync(file);
      closeSync(file);
    });
  },
}, { rounds: 5 });

const database = await tamber.databaseNew(path.join(directory, 'adds'), []);
const one = ipc(items(20, 16)), all = ipc(items(20_000, 16));
const fresh = await tamber.tableCreate.call(database, 'fresh', all, 'create');
const many = await tamber.tableCreate.call(database, 'many', one, 'create');
for (let i = 1; i < scaled(1000); ++i) await tamber.tableAdd.call(many, one, 'append');
const read = (table) => () => tamber.tableSearch.call(table, { _prefilter: true }, false);
await comparePairs('Reading 20,000 rows of 1,000 adds', { 'as they are': read(many), 'of one add': read(fresh) });
const { metrics } = await tamber.tableCompactFiles.call(many, {});
console.log(`  ${metrics.fragmentsRemoved} files became ${metrics.fragmentsAdded}`);
await comparePairs('The same after compaction', { 'of 1,000 adds': read(many), 'of one add': read(fresh) });
