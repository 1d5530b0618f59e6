// Full scans with a filter, beside DuckDB with the same rows in its own file. Both read from the page cache, and
// neither turns its results into JavaScript objects.
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import * as arrow from 'apache-arrow';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, scaled, tamber } from './support.mjs';

const parts = 10, rows = scaled(1_000_000);
const database = await tamber.databaseNew(directory, []);
const file = path.join(directory, 'rows.duckdb');
let instance = await DuckDBInstance.create(file);
let duckdb = await instance.connect();

// DuckDB generates the rows; Tamber gets a copy.
await duckdb.run(`CREATE TABLE rows AS SELECT i::INTEGER AS id, (hash(i) % 1000)::INTEGER AS part,
  (hash(i + 1) % 1000000) / 1000 AS price, 'item ' || (hash(i + 2) % 1000000000)::VARCHAR AS name
  FROM range(${parts * rows}) t(i)`);
await duckdb.run('CHECKPOINT');
let table;
for (let part = 0; part < parts; ++part) {
  const result = await duckdb.runAndReadAll(`SELECT * FROM rows WHERE id >= ${part * rows} AND id < ${(part + 1) * rows} ORDER BY id`);
  const [id, category, price, name] = result.getColumns();
  const bytes = ipc(new arrow.Table({
    id: arrow.makeVector(Int32Array.from(id)),
    part: arrow.makeVector(Int32Array.from(category)),
    price: arrow.makeVector(Float64Array.from(price)),
    name: arrow.vectorFromArray(name, new arrow.Utf8()),
  }));
  table = table ? await tamber.tableAdd.call(table, bytes, 'append') : await tamber.tableCreate.call(database, 'rows', bytes, 'create');
}
// Open the file again: DuckDB scans the table that it has just written in another way than users would see.
duckdb.closeSync();
instance.closeSync();
instance = await DuckDBInstance.create(file);
duckdb = await instance.connect();

const search = (filter) => tamber.tableSearch.call(table, { _prefilter: true, _filter: filter }, false);
for (const [title, filter] of Object.entries({
  '1 % of the rows': 'part < 10',
  'half of them': 'price < 500',
  'a pattern in the text': "name LIKE '%777%'",
}))
  await comparePairs(`${parts * rows} rows: ${title}`, {
    [filter]: () => search(filter),
    DuckDB: () => duckdb.run(`SELECT * FROM rows WHERE ${filter}`),
  });
await comparePairs('Count with a filter', {
  'price < 500': async () => void (await tamber.tableCountRows.call(table, 'price < 500')),
  DuckDB: () => duckdb.run('SELECT count(*) FROM rows WHERE price < 500'),
});
