'use strict';

const assert = require('node:assert/strict');
const { readdirSync } = require('node:fs');
const { join } = require('node:path');
const test = require('node:test');
const arrow = require('apache-arrow');
const { addRows, connect, createTable, ipc, plain, search, tamber, temporaryDirectory } = require('./support');

const items = [
  { id: 1, name: 'bolt', price: 0.5 },
  { id: 2, name: 'nut', price: null },
  { id: 3, name: 'screw', price: 2 },
];

test('rows go in, change and come out', async (t) => {
  const database = await connect(t);
  let table = await createTable(database, 'items', items);
  // Each add brings texts under a dictionary of its own.
  table = await addRows(table, [{ id: 4, name: 'washer', price: 1 }, { id: 5, name: 'bolt', price: 7 }]);
  assert.deepEqual(await search(table), [...items, { id: 4, name: 'washer', price: 1 }, { id: 5, name: 'bolt', price: 7 }]);
  assert.deepEqual(await search(table, { _filter: "name = 'bolt'", _select: ['price', 'id'] }), [
    { price: 0.5, id: 1 },
    { price: 7, id: 5 },
  ]);
  assert.deepEqual((await search(table, { _limit: 2, _select: ['id'] })).map((row) => row.id), [1, 2]);

  await tamber.tableUpdate.call(table, 'price IS NULL', { price: 'id * 10', name: "'nut ' || CAST(id AS STRING)" });
  assert.deepEqual(await search(table, { _filter: 'id = 2' }), [{ id: 2, name: 'nut 2.0', price: 20 }]);
  await tamber.tableDelete.call(table, 'price < 2');
  assert.deepEqual((await search(table, { _select: ['id'] })).map((row) => row.id).sort(), [2, 3, 5]);
  assert.equal(await tamber.tableCountRows.call(table), 3);
  assert.equal(await tamber.tableCountRows.call(table, 'id > 2'), 2);

  await tamber.tableAdd.call(table, ipc(items), 'overwrite');
  assert.deepEqual(await search(table), items);
  await tamber.tableAdd.call(table, ipc([]), 'overwrite');
  assert.deepEqual(await search(table), []);
  assert.deepEqual(await search(await addRows(table, items)), items);
  // Those who replace all rows at the same time don't keep each other from it.
  const handles = await Promise.all(Array.from({ length: 8 }, () => tamber.databaseOpenTable.call(database, 'items')));
  for (let round = 0; round < 5; ++round)
    await Promise.all(handles.map((handle, i) => tamber.tableAdd.call(handle, ipc(i % 2 ? [] : items), 'overwrite')));
});

test('rows replace those with the same key, or are added', async (t) => {
  const table = await createTable(await connect(t), 'items', items);
  const merge = (rows, ...clauses) => tamber.tableMergeInsert.call(table, 'name', ...clauses, ipc(rows));
  const rows = async () => (await search(table)).sort((a, b) => a.id - b.id);
  await merge([{ id: 20, name: 'nut', price: 3 }, { id: 30, name: 'rivet', price: 4 }], true, null, true, false, null);
  assert.deepEqual(await rows(), [items[0], items[2], { id: 20, name: 'nut', price: 3 }, { id: 30, name: 'rivet', price: 4 }]);
  // Some of the columns, and a condition; the others keep their values.
  await merge([{ name: 'nut', price: 1 }, { name: 'rivet', price: 9 }], true, 'source.price > target.price', false, false, null);
  assert.deepEqual((await rows()).slice(2), [{ id: 20, name: 'nut', price: 3 }, { id: 30, name: 'rivet', price: 9 }]);
  await merge([{ id: 0, name: 'nut', price: 0 }], false, undefined, false, true, 'price > 1');
  assert.deepEqual((await rows()).map((row) => row.name), ['bolt', 'nut']);
  await assert.rejects(merge(items, false, null, false, false, null), /not configured to change the data in any way/);
});

test('columns come, change and go', async (t) => {
  const database = await connect(t);
  const table = await createTable(database, 'items', items);
  await tamber.tableDelete.call(table, 'id = 1');
  await tamber.tableAddColumns.call(table, [
    { name: 'cents', valueSql: 'price * 100' },
    { name: 'note', valueSql: 'CAST(NULL AS STRING)' },
  ]);
  await addRows(table, [{ id: 9, name: 'rivet', price: 1 }]);
  await tamber.tableAlterColumns.call(table, [{ path: 'cents', rename: 'pennies' }]);
  assert.deepEqual(await search(table, { _select: ['id', 'pennies', 'note'] }), [
    { id: 2, pennies: null, note: null },
    { id: 3, pennies: 200, note: null },
    { id: 9, pennies: null, note: null },
  ]);
  await tamber.tableDropColumns.call(table, ['pennies', 'note']);
  const schema = arrow.tableFromIPC(await tamber.tableSchema.call(table, true)).schema;
  assert.deepEqual(schema.fields.map((field) => field.name), ['id', 'name', 'price']);
});

test('tables are listed, opened and dropped', async (t) => {
  const database = await connect(t);
  await createTable(database, 'b', items);
  await createTable(database, 'a-1.x', items);
  assert.deepEqual(await tamber.databaseTableNames.call(database), ['a-1.x', 'b']);
  const opened = await tamber.databaseOpenTable.call(database, 'b');
  assert.equal(await tamber.tableCountRows.call(opened), 3);
  assert.equal(await tamber.databaseDropTable.call(database, 'b'), null);
  // Whoever still holds the table cannot bring it back.
  await assert.rejects(addRows(opened, items), /was dropped/);
  await assert.rejects(tamber.tableAddColumns.call(opened, [{ name: 'one', valueSql: '1' }]), /was dropped/);
  assert.deepEqual(await tamber.databaseTableNames.call(database), ['a-1.x']);
  // A name cannot lead out of the database.
  await assert.rejects(tamber.databaseDropTable.call(database, '../a-1.x'), /was not found/);
  // The new table knows nothing of the old one's rows or columns.
  const again = await createTable(database, 'b', [{ other: 'x' }]);
  await assert.rejects(tamber.tableAdd.call(opened, ipc([]), 'overwrite'), /was dropped/);
  assert.deepEqual(await search(again), [{ other: 'x' }]);
});

test('new tables are stored as their database says', async (t) => {
  for (const [option, value, manifest] of [
    ['new_table_data_storage_version', 'stable', '1.manifest'],
    ['new_table_data_storage_version', '2.0', '1.manifest'],
    ['new_table_data_storage_version', '2.1', '1.manifest'],
    ['new_table_enable_v2_manifest_paths', 'true', '18446744073709551614.manifest'],
  ]) {
    const directory = temporaryDirectory(t);
    const table = await createTable(await tamber.databaseNew(directory, [[option, value]]), 't', items);
    assert.deepEqual(readdirSync(join(directory, 't.tamber', '_versions')), [manifest]);
    await tamber.tableAdd.call(table, ipc(items), 'overwrite');
    assert.deepEqual(await search(table), items);
  }
});

test('files of version 2.1 serve a table through its whole life', async (t) => {
  const database = await connect(t, [['new_table_data_storage_version', '2.1']]);
  const rows = Array.from({ length: 3000 }, (_, id) => ({
    id,
    place: id % 3 ? { city: `city ${id % 7}`, spot: { x: id, y: id % 5 ? 0.5 : null } } : null,
    tags: id % 4 ? Array.from({ length: id % 3 }, (_, i) => `tag ${i}`) : null,
  }));
  const { Field, Float64, Int32, List, Struct, Table, Utf8, vectorFromArray } = arrow;
  const spot = new Struct([new Field('x', new Int32(), true), new Field('y', new Float64(), true)]);
  const type = {
    id: new Int32(),
    place: new Struct([new Field('city', new Utf8(), true), new Field('spot', spot, true)]),
    tags: new List(new Field('item', new Utf8(), true)),
  };
  const column = (name, some) => vectorFromArray(some.map((row) => row[name]), type[name]);
  const table = (some) => new Table(Object.fromEntries(Object.keys(type).map((name) => [name, column(name, some)])));
  const stored = await createTable(database, 't', table(rows.slice(0, 2000)));
  await addRows(stored, table(rows.slice(2000)));
  assert.deepEqual(await search(stored), rows);
  assert.deepEqual(await search(stored, { _filter: 'place.spot.x = 7 OR id = 2999' }), [rows[7], rows[2999]]);
  assert.equal(await tamber.tableCountRows.call(stored, 'place IS NULL'), 1000);

  await tamber.tableDelete.call(stored, 'id >= 10');
  await tamber.tableUpdate.call(stored, 'id = 4', { id: '40' });
  await tamber.tableAddColumns.call(stored, [{ name: 'twice', valueSql: 'id * 2' }]);
  await tamber.tableDropColumns.call(stored, ['place']);
  const left = [0, 1, 2, 3, 5, 6, 7, 8, 9, 4].map((i) => ({ ...rows[i], id: i === 4 ? 40 : i }));
  assert.deepEqual(await search(stored), left.map(({ id, tags }) => ({ id, tags, twice: id * 2 })));
});

test('members of packed structs can be wanted alone, and dropped', async (t) => {
  const database = await connect(t, [['new_table_data_storage_version', '2.1']]);
  const type = new arrow.Struct(['x', 'y', 'z'].map((name) => new arrow.Field(name, new arrow.Int32(), true)));
  const rows = Array.from({ length: 100 }, (_, i) => (i % 9 ? { x: i, y: i * 2, z: i * 3 } : null));
  const field = new arrow.Field('place', type, true, new Map([['packed', 'true']]));
  const { data } = new arrow.Table({ place: arrow.vectorFromArray(rows, type) }).batches[0];
  const batch = new arrow.RecordBatch(new arrow.Schema([field]), data);
  const table = await createTable(database, 't', new arrow.Table([batch]));
  assert.deepEqual(await search(table), rows.map((place) => ({ place })));
  assert.deepEqual(await search(table, { _filter: 'place.y = 20' }), [{ place: rows[10] }]);
  await tamber.tableDropColumns.call(table, ['place.x']);
  assert.deepEqual(await search(table, { _filter: 'place.z = 30' }), [{ place: { y: 20, z: 30 } }]);
});

test('large values are not loaded by a search', async (t) => {
  const database = await connect(t);
  const create = (name, type, key) => {
    const photos = [Uint8Array.of(1, 2, 3), null, new Uint8Array(100_000)];
    const { batches: [{ data }], schema } = new arrow.Table({
      id: arrow.vectorFromArray([1, 2, 3], new arrow.Int32()),
      photo: arrow.vectorFromArray(photos, type),
    });
    const field = new arrow.Field('photo', type, true, new Map([[key, 'blob']]));
    const rows = new arrow.RecordBatch(new arrow.Schema([schema.fields[0], field]), data);
    return createTable(database, name, new arrow.Table([rows]));
  };
  // Beside the pages of their column: where they are can be asked for.
  const beside = await create('beside', new arrow.LargeBinary(), 'tamber-encoding:blob');
  assert.deepEqual((await search(beside)).map(({ photo }) => photo?.size), [3, undefined, 100_000]);
  assert.equal(await tamber.tableCountRows.call(beside, 'photo.size > 3 OR photo IS NULL'), 2);
  // In a table of their own.
  const apart = await create('apart', new arrow.Binary(), 'tamber-schema:storage-class');
  await tamber.tableDelete.call(apart, 'id = 2');
  assert.deepEqual(await search(apart), [{ id: 1 }, { id: 3 }]);
  await assert.rejects(search(apart, { _select: ['photo'] }), /Scanning blob columns such as "photo" is not yet supported/);
  await assert.rejects(tamber.tableUpdate.call(apart, null, { id: '0' }), /blob|non-default storage/);
});

test('tables in memory live as long as their connection', async () => {
  const database = await tamber.databaseNew('memory:///', []);
  await createTable(database, 't', items);
  const table = await tamber.databaseOpenTable.call(database, 't');
  await addRows(table, items);
  assert.equal((await search(table)).length, 6);
});

test('another connection sees new versions when it is asked to look', async (t) => {
  const directory = temporaryDirectory(t);
  const writer = await tamber.databaseNew(directory, []);
  const table = await createTable(writer, 't', items);
  const blind = await tamber.databaseOpenTable.call(writer, 't');
  const looking = await tamber.databaseOpenTable.call(await tamber.databaseNew(directory, [], 0), 't');
  await addRows(table, items);
  assert.equal(await tamber.tableCountRows.call(blind), 3);
  assert.equal(await tamber.tableCountRows.call(looking), 6);
});

test('every type that both sides know survives', async (t) => {
  const list = (type) => new arrow.List(new arrow.Field('item', type, true));
  const vector = new arrow.FixedSizeList(2, new arrow.Field('item', new arrow.Float32(), true));
  const struct = new arrow.Struct([new arrow.Field('a', new arrow.Int32(), true), new arrow.Field('b', new arrow.Utf8(), true)]);
  const columns = {
    bool: arrow.vectorFromArray([true, null, false], new arrow.Bool()),
    small: arrow.vectorFromArray([-1, null, 127], new arrow.Int8()),
    large: arrow.vectorFromArray([2n ** 60n, null, -1n], new arrow.Int64()),
    unsigned: arrow.vectorFromArray([1, 2 ** 32 - 1, null], new arrow.Uint32()),
    float: arrow.vectorFromArray([1.5, null, -0.25], new arrow.Float32()),
    text: arrow.vectorFromArray(['é', '', null], new arrow.Utf8()),
    bytes: arrow.vectorFromArray([Uint8Array.of(0, 255), null, Uint8Array.of()], new arrow.Binary()),
    day: arrow.vectorFromArray([new Date('2024-02-29'), null, new Date('1969-12-31')], new arrow.DateDay()),
    moment: arrow.vectorFromArray([new Date(1), null, new Date(-1)], new arrow.TimestampMillisecond()),
    numbers: arrow.vectorFromArray([[1, null], null, []], list(new arrow.Int32())),
    vector: arrow.vectorFromArray([[1, 2], [3, 4], null], vector),
    words: arrow.vectorFromArray(['x', null, 'x'], new arrow.Dictionary(new arrow.Utf8(), new arrow.Int16())),
    struct: arrow.vectorFromArray([{ a: 1, b: 'x' }, { a: null, b: null }, { a: 3, b: null }], struct),
  };
  const rows = new arrow.Table(columns);
  const database = await connect(t);
  const table = await createTable(database, 'types', rows);
  await addRows(table, rows);
  const result = arrow.tableFromIPC(await tamber.tableSearch.call(table, { _prefilter: true }, true));
  const expected = plain(rows.toArray());
  assert.deepEqual(plain(result.toArray()), [...expected, ...expected]);
  // Wide columns are read after the filter.
  assert.deepEqual(await search(table, { _filter: 'large < 0' }), [expected[2], expected[2]]);
  for (const field of rows.schema.fields) {
    const same = result.schema.fields.find((other) => other.name === field.name);
    assert.equal(`${same.type}`, `${field.type}`);
  }
});

test('an empty table takes rows and gives none', async (t) => {
  const database = await connect(t);
  const empty = new arrow.Table(new arrow.Schema([new arrow.Field('n', new arrow.Int32(), true)]));
  const table = await createTable(database, 'empty', empty);
  assert.deepEqual(await search(table), []);
  assert.equal(await tamber.tableCountRows.call(table, 'n > 0'), 0);
  await tamber.tableDelete.call(table, 'true');
  await addRows(table, new arrow.Table({ n: arrow.vectorFromArray([7], new arrow.Int32()) }));
  assert.deepEqual(await search(table), [{ n: 7 }]);
});

test('the first rows bring the columns of a table that has none', async (t) => {
  const database = await connect(t);
  await createTable(database, 't', []);
  const rows = [{ id: 1 }, { id: 2 }, { id: 3 }];
  const handles = await Promise.all(rows.map(() => tamber.databaseOpenTable.call(database, 't')));
  await Promise.all(rows.map((row, i) => addRows(handles[i], [row])));  // several add the first one
  const table = await tamber.databaseOpenTable.call(database, 't');
  assert.deepEqual((await search(table)).sort((a, b) => a.id - b.id), rows);

  const merged = await createTable(database, 'merged', []);
  for (let i = 0; i < 2; ++i) await tamber.tableMergeInsert.call(merged, 'id', true, null, true, false, null, ipc(rows));
  assert.deepEqual(await search(merged), rows);
});

test('failures say what is wrong', async (t) => {
  const database = await connect(t);
  const table = await createTable(database, 't', items);
  const cases = [
    [() => tamber.databaseOpenTable.call(database, 'x'), /^Table 'x' was not found$/],
    [() => createTable(database, 't', items), /^Table 't' already exists$/],
    [() => createTable(database, 'a b', items), /^Invalid table name \("a b"\): Table names can only contain/],
    [() => createTable(database, '', items), /^Invalid table name \(""\): Table names cannot be empty strings$/],
    [() => createTable(database, '.tmpx', items), /^Invalid table name \(".tmpx"\): Table names cannot begin with ".tmp"$/],
    [() => addRows(table, [{ id: 'text' }]), /Append with different schema: /],
    [() => search(table, { _filter: 'id =' }), /^tamber error: /],
    [() => search(table, { _select: ['nope'] }), /nope/],
    [() => tamber.tableDelete.call(table, 'id = 1 adn owner = 2'), /^tamber error: /],
    [() => tamber.tableUpdate.call(table, null, {}), /^Invalid input, at least one column must be specified/],
    [() => tamber.tableUpdate.call(table, null, { nope: '1' }), /Column 'nope' does not exist in dataset schema: /],
    [() => tamber.tableAddColumns.call(table, [{ name: 'id', valueSql: '1' }]), /Column id already exists in the dataset/],
    [() => tamber.tableDropColumns.call(table, ['id', 'name', 'price']), /Cannot drop all columns from a dataset/],
    [() => tamber.databaseNew('db://x', []), /^Runtime error: .*remote/],
    [() => tamber.databaseNew('odd://x', []), /No object store provider found for scheme: 'odd'/],
    [() => tamber.databaseNew('/tmp', [['new_table_data_storage_version', '7']]), /Unknown Tamber storage version: 7/],
  ];
  for (const [attempt, message] of cases)
    await assert.rejects(attempt(), (error) => error instanceof Error && message.test(error.message) && !error.code, `${attempt}`);
  assert.equal(await tamber.tableCountRows.call(table), 3);
});
