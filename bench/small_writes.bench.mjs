// Tables after many small writes, beside DuckDB after the same ones.
import { createHash } from 'node:crypto';
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import { comparePairs } from './pairs.mjs';
import { arrow, brief, directory, ipc, items, scaled, tamber } from './support.mjs';

// As on a machine with 1 GB. What the last searches read doesn't fit into a quarter of it.
process.env.TAMBER_CACHE_SIZE ??= 128 << 20;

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

// A log. Each add has 1 to 500 lines of 20 to 200 characters.
const line = (id) => createHash('md5').update(`${id}`).digest('hex').repeat(7).slice(0, 20 + ((id * 37) % 181));
const lines = (from, count) => {
  const ids = Int32Array.from({ length: count }, (_, i) => from + i);
  const text = arrow.vectorFromArray(Array.from(ids, line), new arrow.Utf8());
  return ipc(new arrow.Table({ id: arrow.makeVector(ids), text }));
};
const log = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), 'log', lines(0, 0), 'create');
await duckdb.run('CREATE TABLE log (id INTEGER, text VARCHAR)');
let adds = 0, end = 0;
const addLines = async () => {
  const from = end, count = 1 + ((++adds * 137) % 500);
  await tamber.tableAdd.call(log, lines(from, count), 'append');
  await duckdb.run(`INSERT INTO log SELECT i, substr(repeat(md5(i::VARCHAR), 7), 1, 20 + (i * 37) % 181)
    FROM range(${from}, ${from + count}) t(i)`);
  end += count;
};
while (adds < scaled(300)) await addLines();

const newest = () => tamber.tableSearch.call(log, { _prefilter: true, _filter: `id >= ${end - 50}`, _select: ['id', 'text'] }, false);
const newestDuckdb = () => duckdb.run(`SELECT id, text FROM log WHERE id >= ${end - 50}`);
await comparePairs(`${end} log lines after ${adds} adds of 1 to 500: the newest 50`, { Tamber: newest, DuckDB: newestDuckdb }, { rounds: 25 });
await comparePairs('The first search after an add', {
  Tamber: async () => {
    await addLines();  // to both
    const begin = performance.now();
    await newest();
    return performance.now() - begin;
  },
  DuckDB: newestDuckdb,
}, { rounds: 25 });

// Applications repeat several kinds of searches in turns. Each kind has its own columns in the cache.
const size = 20, width = 768, passages = items(size * (brief ? 1 : 200), width);
const library = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), 'library', ipc(passages.slice(0, 0)), 'create');
await duckdb.run(`CREATE TABLE library (id INTEGER, name VARCHAR, vector FLOAT[${width}])`);
for (let from = 0; from < passages.numRows; from += size) {
  await tamber.tableAdd.call(library, ipc(passages.slice(from, from + size)), 'append');
  await duckdb.run(`INSERT INTO library SELECT i, 'item ' || i, list_transform(range(${width}), lambda x: random())
    FROM range(${from}, ${from + size}) t(i)`);
}

const find = (query) => tamber.tableSearch.call(library, { _prefilter: true, _nprobes: 20, ...query }, false);
const passage = Array.from({ length: width }, (_, i) => i / width);
const nearest = `ORDER BY array_distance(vector, [${passage}]::FLOAT[${width}]) LIMIT 10`;
await comparePairs(`${passages.numRows} vectors after adds of ${size}: nearest 10, the same with a filter, one row and a count in turns`, {
  Tamber: async () => {
    await find({ _queryVector: passage, _limit: 10 });
    await find({ _queryVector: passage, _limit: 10, _filter: "name LIKE '%7%'" });
    await find({ _filter: 'id = 7' });
    await tamber.tableCountRows.call(library, "name LIKE '%7%'");
  },
  DuckDB: async () => {
    await duckdb.run(`SELECT * FROM library ${nearest}`);
    await duckdb.run(`SELECT * FROM library WHERE name LIKE '%7%' ${nearest}`);
    await duckdb.run('SELECT * FROM library WHERE id = 7');
    await duckdb.run("SELECT count(*) FROM library WHERE name LIKE '%7%'");
  },
}, { rounds: 15 });

// A limit must not make a filter slower, nor must many short texts.
const names = Array.from({ length: 20 }, (_, i) => `text${i}`), batch = 100, batches = scaled(500);
const articles = await tamber.tableCreate.call(await tamber.databaseNew(directory, []), 'articles', ipc(article(0)), 'create');
for (let i = 1; i < batches; ++i) await tamber.tableAdd.call(articles, ipc(article(i)), 'append');
function article(i) {
  const ids = Int32Array.from({ length: batch }, (_, row) => i * batch + row);
  const texts = names.map((name) => [name, arrow.vectorFromArray(Array.from(ids, (id) => `${name} of ${id}`), new arrow.Utf8())]);
  return new arrow.Table({ id: arrow.makeVector(ids), ...Object.fromEntries(texts) });
}
const select = (query) => tamber.tableSearch.call(articles, { _prefilter: true, _filter: `id % ${batch} < 2`, ...query }, false);
await comparePairs(`${batch * batches} rows with ${names.length} texts after adds of ${batch}: 2 % by a filter`, {
  'with a limit': () => select({ _limit: 10_000 }),
  'without': () => select({}),
}, { rounds: 25 });
