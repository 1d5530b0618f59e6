// Exact nearest-neighbour search, beside DuckDB, and beside reading the same bytes in memory once on all cores. Then a
// search whose filter few rows pass, with an index and without.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import { comparePairs } from './pairs.mjs';
import { arrow, directory, ipc, items, scaled, tamber } from './support.mjs';

const rows = scaled(1_000_000), dimension = 128;
const table = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), 'items', ipc(items(rows, dimension)), 'create');

const search = (query) => {
  const vector = Array.from({ length: dimension }, Math.random);
  return tamber.tableSearch.call(table, { _prefilter: true, _nprobes: 20, _queryVector: vector, _select: ['id'], ...query }, false);
};
// The mean time of ten searches: the first one after a pause is slower, since cores sleep.
const searches = (query, run = search) => async () => {
  const begin = performance.now();
  for (let i = 0; i < 10; ++i) await run(query);
  return (performance.now() - begin) / 10;
};
const atOnce = (count) => async () => {
  const begin = performance.now();
  await Promise.all(Array.from({ length: count }, () => search()));
  return (performance.now() - begin) / count;
};

const duckdb = await (await DuckDBInstance.create()).connect();
await duckdb.run(`CREATE TABLE items AS SELECT i::INTEGER AS id,
  list_transform(range(${dimension}), lambda x: random())::FLOAT[${dimension}] AS vector FROM range(${rows}) t(i)`);
const searchDuckdb = () => duckdb.run(`SELECT id FROM items
  ORDER BY array_distance(vector, [${Array.from({ length: dimension }, Math.random)}]::FLOAT[${dimension}]) LIMIT 10`);

// The memory bandwidth, as the C++ benchmark measures it.
function passOverMemory() {
  const program = path.join(import.meta.dirname, '../build/bench/src/tamber/read/tamber-read_bench');
  const options = ['--benchmark_filter=pass_over_memory', '--benchmark_format=json', '--benchmark_min_time=0.1'];
  return JSON.parse(spawnSync(program, options).stdout).benchmarks[0].real_time;
}

await comparePairs(`The 10 nearest of ${rows} vectors of ${dimension} floats`, {
  'all rows': searches(),
  'all rows, vectors returned': searches({ _select: ['id', 'vector'] }),
  'half of the rows': searches({ _filter: 'id % 2 = 1' }),
  '1 % of the rows': searches({ _filter: 'id % 100 = 7' }),
  'all rows, each of 100 searches at once': atOnce(100),
  'DuckDB, all rows': searches({}, searchDuckdb),
  'one pass over the same bytes in memory': passOverMemory,
});

// The index is of no use for other metrics.
const few = { _filter: `id % ${Math.ceil(rows / 100)} = 7` }, queries = Array.from({ length: 20 }, (_, i) => i / 20);
const nearest = () => Promise.all(queries.map(async (x) => {
  const found = await search({ ...few, _queryVector: Array.from({ length: dimension }, (_, i) => (x + i * 0.618) % 1) });
  return [...arrow.tableFromIPC(found).getChild('id')];
}));
const exact = await nearest();
await tamber.tableCreateVectorIndex.call(table, { num_sub_vectors: 16, max_iters: 5 });
assert.deepEqual(await nearest(), exact, 'an index must not miss any of few rows');
await comparePairs('The 10 nearest of 100 rows that pass a filter', {
  'with an index': searches(few),
  'without one': searches({ ...few, _metricType: 'cosine' }),
});
