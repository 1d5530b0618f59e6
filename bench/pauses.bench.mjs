// A search that comes alone: idle threads end and free memory goes back to the system, so it may have to fetch them anew.
import { setTimeout as wait } from 'node:timers/promises';
import { comparePairs } from './pairs.mjs';
import { brief, directory, ipc, items, tamber } from './support.mjs';

const rows = 10_000, dimension = 128;
const table = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), 'items', ipc(items(rows, dimension)), 'create');
const query = { _prefilter: true, _queryVector: Array.from({ length: dimension }, Math.random), _nprobes: 1, _limit: 10 };
const searchAfter = (pause) => async () => {
  await wait(pause);
  const begin = performance.now();
  await tamber.tableSearch.call(table, query, false);
  return performance.now() - begin;
};

await comparePairs(`The 10 nearest of ${rows} vectors of ${dimension} floats, one search at a time`, {
  'after 6 s without a call': searchAfter(brief ? 0 : 6000),
  'at once': searchAfter(0),
}, { rounds: 5 });
