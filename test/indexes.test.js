'use strict';

const assert = require('node:assert/strict');
const test = require('node:test');
const { addRows, connect, createTable, search, tamber } = require('./support');

test('an index finds the same rows as a look at all of them', async (t) => {
  const rows = Array.from({ length: 20_000 }, (_, id) => ({ id, name: `n${id % 5000}`, price: id % 7 ? id / 2 : null }));
  let table = await createTable(await connect(t), 'items', rows);
  await tamber.tableCreateScalarIndex.call(table, 'id', false);
  await tamber.tableCreateScalarIndex.call(table, 'name', false);
  await assert.rejects(tamber.tableCreateScalarIndex.call(table, 'id', false), /already exists/);
  await tamber.tableCreateScalarIndex.call(table, 'id', true);
  await assert.rejects(tamber.tableCreateScalarIndex.call(table, 'no', true), /^Error: Arrow error: Schema error: .*"no"\. Valid fields: \["id"/);
  assert.deepEqual(
    (await tamber.tableListIndices.call(table)).map(({ name, columns }) => [name, columns]),
    [['name_idx', ['name']], ['id_idx', ['id']]],
  );

  table = await addRows(table, [{ id: 20_000, name: 'n7', price: 1 }]);
  await tamber.tableDelete.call(table, 'id = 5007');
  assert.deepEqual(await tamber.tableIndexStats.call(table, 'id_idx'), {
    numIndexedRows: 19_999,
    numUnindexedRows: 1,
    indexType: 'BTREE',
    numIndices: 1,
  });
  assert.equal(await tamber.tableIndexStats.call(table, 'no'), null);

  const ids = async (filter) => (await search(table, { _filter: filter, _select: ['id'] })).map((row) => row.id);
  assert.deepEqual(await ids('id = 17'), [17]);
  assert.deepEqual(await ids("name = 'n7'"), [7, 10_007, 15_007, 20_000]);
  assert.deepEqual(await ids("name IN ('n7', 'n9') AND NOT (id < 10000)"), [10_007, 10_009, 15_007, 15_009, 20_000]);
  assert.equal(await tamber.tableCountRows.call(table, 'id >= 103 AND id < 108 AND price IS NOT NULL'), 4);
});
