// Data files of versions 2.1, 2.0 and 0.1 beside Parquet as DuckDB writes it by default: their size, adding rows, full
// scans and random access. All files are in the page cache, and results stay in memory.
import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { DuckDBInstance } from '@duckdb/node-api';
import * as arrow from 'apache-arrow';
import { comparePairs } from './pairs.mjs';
import { directory, ipc, scaled, tamber } from './support.mjs';

const rows = scaled(4_000_000), part = Math.min(rows, 1_000_000);
const words = `the of and to in a is that for it as was with be by on not he his but at are this have from or had an they
  which one you were all her she there would their we him been has when who will no more if out so up said what its about
  than into them can only other time new some could these two may first then do any like my now over such our man me even
  most made after also did many before must through years where much your way well down should because each just those
  people how too little state good very make world still see own work men day get here between both life being under
  never same another know while last might us great old year off come since against go came right used take three house
  water morning window garden letter river market bridge winter summer paper captain doctor village mountain children`
  .split(/\s+/);

// A unique number, a small one, one of 30 categories, and sentences whose words are about as frequent as in English.
const duckdb = await (await DuckDBInstance.create()).connect();
await duckdb.run(`SET VARIABLE words = [${words.map((word) => `'${word}'`)}]`);
await duckdb.run(`CREATE TABLE rows AS SELECT i::BIGINT AS id, (hash(i) % 100)::INTEGER AS small,
  'category ' || (hash(i + 1) % 30) AS category,
  list_aggregate(list_transform(range((4 + hash(i + 2) % 9)::BIGINT), lambda k:
    getvariable('words')[1 + (${words.length} * pow((hash(i * 16 + k) % 1000000) / 1000000, 2.5))::INTEGER % ${words.length}]),
    'string_agg', ' ') AS text FROM range(${rows}) t(i)`);
const parquet = path.join(directory, 'rows.parquet');
await duckdb.run(`COPY (SELECT * FROM rows ORDER BY id) TO '${parquet}' (FORMAT parquet)`);

const tables = {};
let firstPart;
for (let first = 0; first < rows; first += part) {
  const result = await duckdb.runAndReadAll(`SELECT * FROM rows WHERE id >= ${first} AND id < ${first + part} ORDER BY id`);
  const [id, small, category, text] = result.getColumns();
  const utf8 = new arrow.Utf8();
  const bytes = ipc(new arrow.Table({
    id: arrow.makeVector(BigInt64Array.from(id)),
    small: arrow.makeVector(Int32Array.from(small)),
    category: arrow.vectorFromArray(category, utf8),
    text: arrow.vectorFromArray(text, utf8),
  }));
  firstPart ??= bytes;
  for (const version of ['0.1', '2.0', '2.1']) {
    const database = await tamber.databaseNew(path.join(directory, version), [['new_table_data_storage_version', version]]);
    tables[version] = first
      ? await tamber.tableAdd.call(tables[version], bytes, 'append')
      : await tamber.tableCreate.call(database, 'rows', bytes, 'create');
  }
}
await duckdb.run('DROP TABLE rows');

const size = (version) => {
  const data = path.join(directory, version, 'rows.tamber', 'data');
  return readdirSync(data).reduce((sum, file) => sum + statSync(path.join(data, file)).size, 0);
};
const baseline = statSync(parquet).size;
console.log(`${rows} rows take`);
for (const [name, bytes] of [['version 2.1', size('2.1')], ['version 2.0', size('2.0')], ['version 0.1', size('0.1')], ['Parquet', baseline]])
  console.log(`  ${name.padEnd(44)} ${(bytes / 1e6).toFixed(1).padStart(9)} MB   × ${(bytes / baseline).toFixed(2)}`);

// Each time into an empty folder, which is made before the time counts.
const folder = path.join(directory, 'new');
const add = (version) => async () => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  const database = await tamber.databaseNew(folder, [['new_table_data_storage_version', version]]);
  const begin = performance.now();
  await tamber.tableCreate.call(database, 'rows', firstPart, 'create');
  return performance.now() - begin;
};
await comparePairs(`Adding ${part} rows`, { 'version 2.1': add('2.1'), 'version 2.0': add('2.0') });

// No row matches, but no zone map can rule that out.
const condition = "id + small = -1 OR category = 'none' OR text = 'none'";
await comparePairs('Looking at all of it', {
  'version 2.1': async () => void (await tamber.tableCountRows.call(tables['2.1'], condition)),
  'version 2.0': async () => void (await tamber.tableCountRows.call(tables['2.0'], condition)),
  'version 0.1': async () => void (await tamber.tableCountRows.call(tables['0.1'], condition)),
  Parquet: () => duckdb.run(`SELECT count(*) FROM '${parquet}' WHERE ${condition}`),
});
const search = (version, options) => async () =>
  void (await tamber.tableSearch.call(tables[version], { _prefilter: true, ...options }, false));
await comparePairs('Returning all of it', {
  'version 2.1': search('2.1', {}),
  'version 2.0': search('2.0', {}),
  'version 0.1': search('0.1', {}),
  Parquet: () => duckdb.run(`SELECT * FROM '${parquet}'`),
}, { rounds: 3 });

let state = 1;
const some = () => Array.from({ length: 1000 }, () => (state = (state * 48271) % 2147483647) % rows);
await comparePairs('Taking 1,000 random rows', {
  'version 2.1': () => search('2.1', { _filter: `_rowid IN (${rowids()})` })(),
  'version 2.0': () => search('2.0', { _filter: `_rowid IN (${rowids()})` })(),
  'version 0.1': () => search('0.1', { _filter: `_rowid IN (${rowids()})` })(),
  Parquet: () => duckdb.run(`SELECT * FROM read_parquet('${parquet}', file_row_number = true) WHERE file_row_number IN (${some()})`),
});
// Each part is a fragment of its own.
function rowids() {
  return some().map((row) => (BigInt(Math.floor(row / part)) << 32n) + BigInt(row % part));
}
