// Small queries: their throughput, and whether they leak memory.
import { ipc, items, scaled, tamber } from './support.mjs';

const database = await tamber.databaseNew('memory:///', []);
const table = await tamber.tableCreate.call(database, 'items', ipc(items(100, 8)), 'create');
const query = { _prefilter: true, _filter: 'id > 90', _select: ['id', 'name'], _limit: 5 };
const run = async (count) => {
  for (let i = 0; i < count; i += 100)
    await Promise.all(Array.from({ length: 100 }, () => tamber.tableSearch.call(table, query, true)));
  global.gc?.();
  return process.memoryUsage().rss / 2 ** 20;
};
const before = await run(scaled(20_000));
const begin = performance.now();
const queries = scaled(100_000), after = await run(queries);
const time = (performance.now() - begin) / queries;
console.log(`${queries} queries, 100 at once`);
console.log(`  ${'each'.padEnd(44)} ${(1000 * time).toFixed(1).padStart(9)} µs`);
console.log(`  memory before ${before.toFixed(0)} MiB, after ${after.toFixed(0)} MiB`);
