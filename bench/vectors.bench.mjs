// Exact nearest-neighbour search, beside DuckDB, and beside reading the same bytes in memory once on all cores. Then
// searches with filters, with an index and without. Last, many searches at once that return long texts.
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

// Recall: the share of the nearest that a search with the index finds. Random vectors have no clusters, so it is low
// unless the rows that pass are so few that all of them are compared.
const filters = {
  '100 rows that pass a filter': `id % ${Math.ceil(rows / 100)} = 7`,
  '1 % of the rows': 'id % 100 < 1',
  '3 % of the rows': 'id % 100 < 3',
  '95 % of the rows': 'id % 100 < 95',
};
const queries = Array.from({ length: 20 }, (_, i) => i / 20);
const nearest = (filter) => Promise.all(queries.map(async (x) => {
  const found = await search({ _filter: filter, _queryVector: Array.from({ length: dimension }, (_, i) => (x + i * 0.618) % 1) });
  return [...arrow.tableFromIPC(found).getChild('id')];
}));
const exact = await Promise.all(Object.values(filters).map(nearest));
await tamber.tableCreateVectorIndex.call(table, { num_sub_vectors: 16, max_iters: 5 });
const found = await Promise.all(Object.values(filters).map(nearest));
assert.deepEqual(found[0], exact[0], 'an index must not miss any of few rows');
for (const [i, [name, filter]] of Object.entries(filters).entries()) {
  await comparePairs(`The 10 nearest of ${name}`, {
    'with an index': searches({ _filter: filter }),
    'without one': searches({ _filter: filter, _metricType: 'cosine' }),  // the index is of no use for other metrics
  });
  const hits = exact[i].flatMap((ids, query) => ids.filter((id) => found[i][query].includes(id)));
  console.log(`  ${'recall with the index'.padEnd(44)} ${(hits.length / exact[i].flat().length).toFixed(2).padStart(9)}`);
}

// Unless it is given a type, vectorFromArray() makes a dictionary of all texts.
const documents = scaled(60_000), texts = Array.from({ length: documents }, (_, i) => `${i}`.padStart(2000, 'long text '));
const searchTexts = async (name, type) => {
  const column = { text: arrow.vectorFromArray(texts, type), vector: items(documents, 8).getChild('vector') };
  const found = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), name, ipc(new arrow.Table(column)), 'create');
  const query = () => ({ _prefilter: true, _nprobes: 20, _queryVector: Array.from({ length: 8 }, Math.random) });
  return () => Promise.all(Array.from({ length: 50 }, () => tamber.tableSearch.call(found, query(), false)));
};
await comparePairs(`50 searches at once, each for 10 of ${documents} texts of 2,000 letters`, {
  'texts as a dictionary': await searchTexts('dictionary'),
  'plain texts': await searchTexts('plain', new arrow.Utf8()),
});
