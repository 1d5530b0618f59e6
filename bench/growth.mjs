// Checks that the memory of a long-lived process stays bounded: `node bench/growth.mjs [minutes]`, by default 5.
// Adds, searches, updates, deletes, builds an index, compacts and cleans up a small table. Fails when the process takes
// more than 300 MB, or when it grows by more than 5 % from the third minute to the last one.
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import path from 'node:path';

process.env.TAMBER_CACHE_SIZE ??= '50000000';
const { directory, ipc, items, tamber } = await import('./support.mjs');

const minutes = Number(process.argv[2] ?? 5), rows = 40_000, added = 100;
const database = await tamber.databaseNew(path.join(directory, 'growth'), []);
const table = await tamber.tableCreate.call(database, 'items', ipc(items(rows, 64)), 'create');
const some = ipc(items(added, 64));
const vector = Array.from({ length: 64 }, (_, i) => i / 64);

async function round(number) {
  await tamber.tableAdd.call(table, some, 'append');
  await tamber.tableSearch.call(table, { _prefilter: true, _queryVector: vector, _nprobes: 1, _limit: 10 }, false);
  await tamber.tableSearch.call(table, { _prefilter: true, _filter: `id = ${(number * 7) % rows}` }, false);
  if (number % 5 === 0) await tamber.tableUpdate.call(table, `id = ${(number * 11) % rows}`, { name: `'round ${number}'` });
  if (number % 5 === 4) await tamber.tableDelete.call(table, `id < ${added}`);  // all that were added
  if (number % 100 === 50) await tamber.tableCreateScalarIndex.call(table, 'id', true);
  if (number % 100 === 99) {
    await tamber.tableCompactFiles.call(table, {});
    await tamber.tableCleanupOldVersions.call(table, 0, false, false);
  }
}

const status = (name) => Number(new RegExp(`^${name}:\\s*(\\d+)`, 'm').exec(readFileSync('/proc/self/status', 'utf8'))[1]);
const megabytes = (kib) => Math.round((kib * 1024) / 1e6);
function deletedFiles() {
  const links = readdirSync('/proc/self/fd').map((name) => {
    try {
      return readlinkSync(`/proc/self/fd/${name}`);
    } catch {
      return '';  // closed meanwhile
    }
  });
  return links.filter((link) => link.endsWith('(deleted)')).length;
}

const begin = performance.now(), means = [];
let done = 0;
for (let minute = 1; minute <= minutes; ++minute) {
  const samples = [];
  for (let next = 0; performance.now() < begin + minute * 60_000; ) {
    await round(done++);
    if (performance.now() < next) continue;
    samples.push(status('VmRSS'));
    next = performance.now() + 500;
  }
  means.push(samples.reduce((sum, one) => sum + one, 0) / samples.length);
  console.log(`minute ${minute}: ${megabytes(means.at(-1))} MB, ${done} rounds, ${status('Threads')} threads, ` +
    `${deletedFiles()} deleted files open, ${await tamber.tableCountRows.call(table, null)} rows`);
}
const peak = megabytes(status('VmHWM')), growth = means.at(-1) / (means[2] ?? means[0]) - 1;
console.log(`peak ${peak} MB, ${(100 * growth).toFixed(1)} % more in the last minute than in the third`);
if (peak > 300 || growth > 0.05) process.exitCode = 1;
