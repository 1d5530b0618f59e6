'use strict';

const assert = require('node:assert/strict');
const { cpSync, readFileSync, readdirSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const test = require('node:test');
const arrow = require('apache-arrow');
const { OldFile } = require('./old-files');
const { addRows, connect, createTable, ipc, plain, random, search, tamber, temporaryDirectory } = require('./support');

const old = (name) => [['new_table_data_storage_version', name]];

test('tables of storage version 0.1 serve every function', async (t) => {
  const database = await connect(t, old('legacy'));
  const r = random(3);
  const rows = Array.from({ length: 3000 }, (_, id) => ({
    id,
    name: id % 11 ? `item ${id}` : null,
    color: r.pick(['red', 'green', 'blue']),
    vector: Array.from({ length: 8 }, () => r.below(1000) / 100),
  }));
  const { Field, FixedSizeList, Float32, Int32, Table, Utf8, vectorFromArray } = arrow;
  const types = { id: new Int32(), name: new Utf8(), vector: new FixedSizeList(8, new Field('item', new Float32(), true)) };
  const table = (some) =>
    new Table(Object.fromEntries(Object.keys(rows[0]).map((name) => [name, vectorFromArray(some.map((row) => row[name]), types[name])])));
  const near = (row) => ({ ...row, vector: row.vector.map(Math.fround) });
  const stored = await createTable(database, 't', table(rows.slice(0, 2000)));
  await addRows(stored, table(rows.slice(2000)));
  assert.deepEqual(await search(stored), rows.map(near));
  assert.deepEqual(await search(stored, { _filter: "id > 2500 AND color = 'red'", _select: ['id'] }),
    rows.filter((row) => row.id > 2500 && row.color === 'red').map(({ id }) => ({ id })));
  assert.equal(await tamber.tableCountRows.call(stored, 'name IS NULL'), 273);

  const found = (query) => search(stored, { _queryVector: rows[1234].vector, _limit: 1, _select: ['id'], ...query });
  assert.equal((await found())[0].id, 1234);
  await tamber.tableCreateVectorIndex.call(stored, { column: 'vector', num_partitions: 4 });
  assert.equal((await found({ _nprobes: 4, _limit: 50 })).some((row) => row.id === 1234), true);
  await tamber.tableCreateScalarIndex.call(stored, 'id', true);
  assert.deepEqual((await tamber.tableListIndices.call(stored)).map((index) => index.name).sort(), ['id_idx', 'vector_idx']);
  assert.equal((await tamber.tableIndexStats.call(stored, 'id_idx')).numIndexedRows, 3000);
  assert.deepEqual(await search(stored, { _filter: 'id = 77', _select: ['name'] }), [{ name: null }]);

  await tamber.tableDelete.call(stored, 'id >= 10');
  await tamber.tableUpdate.call(stored, 'id = 4', { color: "'violet'", id: '40' });
  const white = new Table({ id: vectorFromArray([5], new Int32()), color: vectorFromArray(['white']) });
  await tamber.tableMergeInsert.call(stored, 'id', true, null, false, false, null, ipc(white));
  await tamber.tableAddColumns.call(stored, [{ name: 'twice', valueSql: 'id * 2' }, { name: 'note', valueSql: 'CAST(NULL AS STRING)' }]);
  await tamber.tableAddColumns.call(stored, []);
  await tamber.tableAlterColumns.call(stored, [{ path: 'twice', rename: 'double' }]);
  await tamber.tableDropColumns.call(stored, ['vector']);
  const left = [0, 1, 2, 3, 5, 6, 7, 8, 9, 4].map((i) => ({
    id: i === 4 ? 40 : i,
    name: rows[i].name,
    color: { 4: 'violet', 5: 'white' }[i] ?? rows[i].color,
    double: i === 4 ? 80 : i * 2,
    note: null,
  }));
  assert.deepEqual(await search(stored), left);
  assert.deepEqual(await search(await tamber.databaseOpenTable.call(database, 't')), left);
  assert.equal((await tamber.tableCompactFiles.call(stored, {})).metrics.fragmentsAdded, 1);
  assert.notEqual((await tamber.tableCleanupOldVersions.call(stored, 0, true)).metrics.oldVersions, 0);
  assert.deepEqual((await search(stored)).sort((a, b) => a.id - b.id), left);
  const schema = arrow.tableFromIPC(await tamber.tableSchema.call(stored, true)).schema;
  assert.deepEqual(schema.fields.map((field) => field.name), ['id', 'name', 'color', 'double', 'note']);
  await assert.rejects(createTable(database, 'nulls', [{ n: 1 }, { n: null }]), /has nulls/);
  assert.deepEqual(await tamber.databaseTableNames.call(database), ['t']);
});

test('files of version 0.x have the bytes that others read', async (t) => {
  const directory = temporaryDirectory(t);
  const database = await tamber.databaseNew(directory, old('0.1'));
  const count = 1500;
  const { Bool, Field, Float64, Int32, Int8, List, Struct, Table, Utf8, vectorFromArray } = arrow;
  const rows = Array.from({ length: count }, (_, i) => ({
    id: i - 3,
    even: i % 2 === 0,
    text: i % 5 ? 'x'.repeat(i % 90) + String.fromCharCode(97 + (i % 7)) : null,
    place: { x: i / 4, spot: { level: i % 100 } },
    tags: Array.from({ length: i % 3 }, (_, k) => `tag ${k}`),
    color: ['red', 'green', null][i % 3],
  }));
  const spot = new Struct([new Field('level', new Int8(), true)]);
  const types = {
    id: new Int32(),
    even: new Bool(),
    text: new Utf8(),
    place: new Struct([new Field('x', new Float64(), true), new Field('spot', spot, true)]),
    tags: new List(new Field('item', new Utf8(), true)),
  };
  const columns = Object.keys(rows[0]).map((name) => [name, vectorFromArray(rows.map((row) => row[name]), types[name])]);
  await createTable(database, 't', new Table(Object.fromEntries(columns)));

  const [name] = readdirSync(join(directory, 't.tamber', 'data'));
  const file = new OldFile(readFileSync(join(directory, 't.tamber', 'data', name)));
  assert.deepEqual(file.version, [0, 2, 'TMBR']);
  assert.deepEqual(file.offsets, [0, 1024, 1500]);
  for (const column of Object.keys(rows[0]))
    assert.deepEqual([...file.column(column, 0), ...file.column(column, 1)], plain(rows.map((row) => row[column])), column);
  const known = (column) => file.column(String(file.fields.find((field) => field.name === column).id), 0, file.statistics);
  assert.deepEqual(known('id'), [
    { null_count: 0, min_value: -3, max_value: 1020 },
    { null_count: 0, min_value: 1021, max_value: 1496 },
  ]);
  assert.deepEqual(known('level')[0], { null_count: 0, min_value: 0, max_value: 99 });
  assert.deepEqual(known('even')[1], { null_count: 0, min_value: false, max_value: true });
  assert.deepEqual(known('text')[0], { null_count: 205, min_value: 'xa', max_value: 'x'.repeat(63) + 'y' });

  const table = await tamber.databaseOpenTable.call(database, 't');
  await tamber.tableDelete.call(table, 'id >= 1000');
  await tamber.tableCompactFiles.call(table, { maxRowsPerGroup: 400 });
  const compacted = readdirSync(join(directory, 't.tamber', 'data')).find((other) => other !== name);
  assert.deepEqual(new OldFile(readFileSync(join(directory, 't.tamber', 'data', compacted))).offsets, [0, 400, 800, 1003]);
});

test('files without a schema of their own keep their columns apart', async (t) => {
  const directory = temporaryDirectory(t);
  const database = await tamber.databaseNew(join(directory, '0'), old('legacy'));
  await createTable(database, 't', [{ a: 1, b: 10, c: 100 }, { a: 2, b: 20, c: 200 }]);
  const data = join(directory, '0', 't.tamber', 'data');
  const file = join(data, readdirSync(data)[0]);
  const bytes = readFileSync(file);
  bytes[Number(bytes.readBigUInt64LE(bytes.length - 16)) + 4] = 4 << 3;  // where the schema lies becomes a field unknown
  writeFileSync(file, bytes);

  const merges = [['a', [{ a: 2, b: 21 }]], ['c', [{ c: 200, a: 3 }]]];
  const expected = [[1, 10, 100], [2, 20, 200]];
  for (const [i, [key, rows]] of merges.entries()) {
    const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(join(directory, `${i}`), []), 't');
    await tamber.tableMergeInsert.call(table, key, true, null, false, false, null, ipc(rows));
    expected[1] = i ? [3, 21, 200] : [2, 21, 200];
    // Elsewhere nothing is known of the file yet.
    cpSync(join(directory, `${i}`), join(directory, `${i + 1}`), { recursive: true });
    const copy = await tamber.databaseOpenTable.call(await tamber.databaseNew(join(directory, `${i + 1}`), []), 't');
    for (const each of [table, copy]) assert.deepEqual((await search(each)).map(Object.values), expected);
  }
});
