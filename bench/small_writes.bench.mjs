// A table after many writes of one row each, beside DuckDB after the same ones.
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, items, scaled, tamber } from './support.mjs';

const rows = 3000, dimension = 384, writes = scaled(1000);
const table = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), 'notes', ipc(items(rows, dimension)), 'create');
const duckdb = await (await DuckDBInstance.create(path.join(directory, 'notes.duckdb'))).connect();
await duckdb.run(`CREATE TABLE notes AS SELECT i::INTEGER AS id, 'item ' || i AS name,
  list_transform(range(${dimension}), lambda x: random())::FLOAT[${dimension}] AS vector FROM range(${rows}) t(i)`);

let at = 0;
const next = () => (at = (at + 37) % rows);
const update = (id) => tamber.tableUpdate.call(table, `id = ${id}`, { name: "'new'" });
const updateDuckdb = (id) => duckdb.run(`UPDATE notes SET name = 'new' WHERE id = ${id}`);
for (let i = 0; i < writes; ++i) {
  await update(next());
  await updateDuckdb(at);
}

const search = (query) => tamber.tableSearch.call(table, { _prefilter: true, _nprobes: 20, ...query }, false);
const vector = Array.from({ length: dimension }, (_, i) => i / dimension);
await comparePairs(`${rows} rows after ${writes} updates of one: nearest 10`, {
  Tamber: () => search({ _queryVector: vector, _limit: 10, _select: ['id'] }),
  DuckDB: () => duckdb.run(`SELECT id FROM notes ORDER BY array_distance(vector, [${vector}]::FLOAT[${dimension}]) LIMIT 10`),
}, { rounds: 25 });
await comparePairs('One row by a filter', {
  Tamber: () => search({ _filter: 'id = 77', _select: ['id', 'name'] }),
  DuckDB: () => duckdb.run('SELECT id, name FROM notes WHERE id = 77'),
}, { rounds: 25 });
await comparePairs('Count with a filter', {
  Tamber: async () => void (await tamber.tableCountRows.call(table, "name = 'new'")),
  DuckDB: () => duckdb.run("SELECT count(*) FROM notes WHERE name = 'new'"),
}, { rounds: 25 });
await comparePairs('Update of one row', { Tamber: () => update(next()), DuckDB: () => updateDuckdb(next()) }, { rounds: 25 });
