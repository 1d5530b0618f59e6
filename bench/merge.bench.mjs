// Merge insert beside DuckDB's upsert into a table with a primary key.
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import * as arrow from 'apache-arrow';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, items, scaled, tamber } from './support.mjs';

const rows = scaled(1_000_000), changed = rows / 10, dimension = 128;
const database = await tamber.databaseNew(directory, []);
const table = await tamber.tableCreate.call(database, 'items', ipc(items(rows, dimension)), 'create');

const duckdb = await (await DuckDBInstance.create(path.join(directory, 'items.duckdb'))).connect();
const select = (from, count) => `SELECT (${from} + i)::INTEGER AS id, 'item ' || hash(i) % 1000000000 AS name,
  list_transform(range(${dimension}), lambda x: random())::FLOAT[${dimension}] AS vector FROM range(${count}) t(i)`;
await duckdb.run(`CREATE TABLE items (id INTEGER PRIMARY KEY, name VARCHAR, vector FLOAT[${dimension}])`);
await duckdb.run(`INSERT INTO items ${select(0, rows)}`);

// Half of the rows of each round replace the last ones of the table, half are new. Only the merge is timed.
const source = items(changed, dimension);
const timed = async (work) => {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
};
let ours = rows - changed / 2, theirs = ours;
await comparePairs(`${changed} rows, half of them new, into ${rows} with a ${dimension}-float vector`, {
  'merge insert': () => {
    const ids = arrow.makeVector(new Int32Array(changed).map((_, i) => ours + i));
    const bytes = ipc(new arrow.Table({ id: ids, name: source.getChild('name'), vector: source.getChild('vector') }));
    ours += changed / 2;
    return timed(() => tamber.tableMergeInsert.call(table, 'id', true, null, true, false, null, bytes));
  },
  'DuckDB: INSERT … ON CONFLICT DO UPDATE': async () => {
    await duckdb.run(`CREATE OR REPLACE TEMP TABLE changes AS ${select(theirs, changed)}`);
    theirs += changed / 2;
    return timed(() => duckdb.run(`INSERT INTO items SELECT * FROM changes ON CONFLICT (id) DO UPDATE
      SET name = excluded.name, vector = excluded.vector`));
  },
}, { rounds: 5 });
if (await tamber.tableCountRows.call(table) !== ours + changed / 2) throw new Error('rows were lost or doubled');

// Few rows into many, through an index on the key.
const many = scaled(10_000_000), few = 100;
const numbers = (length, value) => arrow.makeVector(new Int32Array(length).map((_, i) => value(i)));
const indexed = await tamber.tableCreate.call(database, 'indexed',
  ipc(new arrow.Table({ id: numbers(many, (i) => i), value: numbers(many, (i) => i) })), 'create');
await tamber.tableCreateScalarIndex.call(indexed, 'id', true);
await duckdb.run('CREATE TABLE many (id INTEGER PRIMARY KEY, value INTEGER)');
await duckdb.run(`INSERT INTO many SELECT i, i FROM range(${many}) t(i)`);
let round = 0;
await comparePairs(`${few} rows into ${many} with an index on the key`, {
  'merge insert': () => {
    ++round;
    const bytes = ipc(new arrow.Table({ id: numbers(few, (i) => (i * 99_991 + round * 31) % many), value: numbers(few, () => round) }));
    return timed(() => tamber.tableMergeInsert.call(indexed, 'id', true, null, true, false, null, bytes));
  },
  'DuckDB: INSERT … ON CONFLICT DO UPDATE': () => timed(() => duckdb.run(`INSERT INTO many
    SELECT (i * 99991 + ${round} * 31) % ${many}, ${round} FROM range(${few}) t(i) ON CONFLICT (id) DO UPDATE SET value = excluded.value`)),
}, { rounds: 21 });

// One text and its vector. The table has one more column, so the merge gets only some of them.
const texts = scaled(100_000), tags = arrow.vectorFromArray(Array(texts).fill(null), new arrow.Utf8());
const notes = items(texts, 768).assign(new arrow.Table({ tag: tags }));
const noted = await tamber.tableCreate.call(database, 'notes', ipc(notes), 'create');
let at = 0;
const upsert = (columns) => () => {
  const bytes = ipc(notes.slice(at, ++at).select(columns));
  return timed(() => tamber.tableMergeInsert.call(noted, 'id', true, null, true, false, null, bytes));
};
await comparePairs(`One row into ${texts} with a 768-float vector`, {
  'merge insert of some columns': upsert(['id', 'name', 'vector']),
  'merge insert of all columns': upsert(['id', 'name', 'vector', 'tag']),
});
if (await tamber.tableCountRows.call(noted) !== texts) throw new Error('rows were lost or doubled');
