// Filters with a B-tree index, beside DuckDB with an index on the same column, and beside a full scan.
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import * as arrow from 'apache-arrow';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, scaled, tamber } from './support.mjs';

const rows = scaled(10_000_000), few = rows / 1000;
const database = await tamber.databaseNew(directory, []);
// Unique keys in mixed order; and the same keys in a column without an index.
const key = new Int32Array(rows).map((_, i) => (i * 7919 + 13) % rows);
let table;
for (let from = 0; from < rows; from += 1_000_000) {
  const part = key.slice(from, from + 1_000_000);
  const bytes = ipc(new arrow.Table({
    key: arrow.makeVector(part),
    plain: arrow.makeVector(part.slice()),
    price: arrow.makeVector(Float64Array.from(part, (value) => value / 7)),
  }));
  table = table ? await tamber.tableAdd.call(table, bytes, 'append') : await tamber.tableCreate.call(database, 'rows', bytes, 'create');
}
const duckdb = await (await DuckDBInstance.create(path.join(directory, 'rows.duckdb'))).connect();
await duckdb.run(`CREATE TABLE rows AS SELECT ((i * 7919 + 13) % ${rows})::INTEGER AS key, key AS plain, key / 7 AS price
  FROM range(${rows}) t(i)`);
await duckdb.run('CHECKPOINT');

await comparePairs(`Building an index of ${rows} keys`, {
  tableCreateScalarIndex: async () => void (await tamber.tableCreateScalarIndex.call(table, 'key', true)),
  DuckDB: async () => {
    await duckdb.run('DROP INDEX IF EXISTS keys');
    const begin = performance.now();
    await duckdb.run('CREATE INDEX keys ON rows (key)');
    return performance.now() - begin;
  },
}, { rounds: 3 });

const search = (filter) => tamber.tableSearch.call(table, { _prefilter: true, _filter: filter }, false);
// The mean time of some calls, each with other keys.
const mean = (calls, run) => async () => {
  const begin = performance.now();
  for (let i = 0; i < calls; ++i) await run((i * 104_729) % (rows - few));
  return (performance.now() - begin) / calls;
};
for (const [title, calls, filter] of [
  ['100 times one row by its key', 100, (at) => `key = ${at}`],
  ['1,000 keys in one list', 5, (at) => `key IN (${Array.from({ length: 1000 }, (_, i) => (at + i * 9973) % rows).join(', ')})`],
  ['A range of 0.1 %', 10, (at) => `key >= ${at} AND key < ${at + few}`],
]) {
  const theirs = mean(calls, (at) => duckdb.run(`SELECT * FROM rows WHERE ${filter(at)}`));
  await comparePairs(`${title}, each`, { tableSearch: mean(calls, (at) => search(filter(at))), DuckDB: theirs });
}
await comparePairs('Half of the rows', {
  'with an index': () => search(`key < ${rows / 2}`),
  'without one': () => search(`plain < ${rows / 2}`),
});
