'use strict';

const assert = require('node:assert/strict');
const test = require('node:test');
const arrow = require('apache-arrow');
const { addRows, connect, createTable, random, search, tamber } = require('./support');

const vectors = (dimension, item = new arrow.Float32()) => new arrow.FixedSizeList(dimension, new arrow.Field('item', item, true));
const ints = (values) => arrow.vectorFromArray(values, new arrow.Int32());
const ids = (rows) => rows.map((row) => row.id);

// 1,000 rows in two fragments; the vector of row i lies i away from that of row 0. Every seventh row has none.
async function line(t) {
  const part = (begin) => {
    const rows = Array.from({ length: 500 }, (_, i) => begin + i);
    return new arrow.Table({
      id: ints(rows),
      vector: arrow.vectorFromArray(rows.map((i) => (i % 7 === 6 ? null : [i, 0])), vectors(2)),
      note: arrow.vectorFromArray(rows.map((i) => `row ${i}`), new arrow.Utf8()),
    });
  };
  const table = await createTable(await connect(t), 'line', part(0));
  return addRows(table, part(500));
}

test('the nearest rows come first, with their distances', async (t) => {
  const table = await line(t);
  assert.deepEqual(await search(table, { _queryVector: [500.25, 0], _limit: 3 }), [
    { id: 500, vector: [500, 0], note: 'row 500', _distance: 0.0625 },
    { id: 501, vector: [501, 0], note: 'row 501', _distance: 0.5625 },
    { id: 499, vector: [499, 0], note: 'row 499', _distance: 1.5625 },
  ]);
  assert.deepEqual(ids(await search(table, { _queryVector: [0, 0] })), [0, 1, 2, 3, 4, 5, 7, 8, 9, 10]);
  assert.deepEqual(await search(table, { _queryVector: [0, 0], _limit: 0.5 }), []);
  // Rows without a vector are never found, and of rows equally far the first are.
  const all = await search(table, { _queryVector: [10, 0], _limit: 5000, _select: ['id'] });
  assert.equal(all.length, 1000 - 142);
  assert.deepEqual(ids(all).slice(0, 5), [10, 9, 11, 8, 12]);
  assert.deepEqual(Object.keys(all[0]), ['id', '_distance']);
});

test('filters choose the rows to search, or among those found', async (t) => {
  const table = await line(t);
  const near = { _queryVector: [100, 0], _limit: 4 };
  assert.deepEqual(ids(await search(table, { ...near, _filter: 'id % 50 = 0' })), [100, 50, 150, 0]);
  assert.deepEqual(ids(await search(table, { ...near, _filter: "note = 'row 900'" })), [900]);
  assert.deepEqual(ids(await search(table, { ...near, _filter: 'id % 2 = 1', _prefilter: false })), [99, 101]);
  assert.deepEqual(ids(await search(table, { ...near, _filter: '_distance > 0', _prefilter: false })), [99, 101, 98]);
  assert.deepEqual(await search(table, { ...near, _filter: 'id < 0' }), []);
  assert.deepEqual(await search(table, { ...near, _filter: 'false' }), []);
  await tamber.tableDelete.call(table, 'id BETWEEN 90 AND 110');
  assert.deepEqual(ids(await search(table, near)), [89, 88, 112, 87]);
  await tamber.tableDelete.call(table, 'id > 0');
  assert.deepEqual(ids(await search(table, near)), [0]);
  await tamber.tableDelete.call(table, 'true');
  assert.deepEqual(await search(table, near), []);
});

test('every distance over every type of number', async (t) => {
  const database = await connect(t);
  const stored = [[1, 2, 2], [0, 0, 0], [-1, 0.5, 4], [2, 4, 4]];
  const query = [2, 1, 0.5];
  const sum = (f, row) => row.reduce((total, x, i) => total + f(x, query[i]), 0);
  const dot = (row) => sum((x, y) => x * y, row);
  const length = (row) => Math.hypot(...row);
  const distances = {
    l2: (row) => sum((x, y) => (x - y) ** 2, row),
    cosine: (row) => 1 - dot(row) / length(row) / length(query),
    dot: (row) => 1 - dot(row),
  };
  for (const item of [new arrow.Float16(), new arrow.Float32(), new arrow.Float64()]) {
    const column = arrow.vectorFromArray(stored, vectors(3, item));
    const table = await createTable(database, `t${item.precision}`, new arrow.Table({ id: ints([0, 1, 2, 3]), column }));
    for (const [name, distance] of Object.entries(distances)) {
      const found = await search(table, { _queryVector: query, _metricType: name.toUpperCase(), _select: ['id'] });
      // A vector of zeros has no angle: it comes last, without a number.
      const expected = stored.map(distance).map((far, id) => ({ id, far })).sort((a, b) => (Number.isNaN(a.far) ? 1 : Number.isNaN(b.far) ? -1 : a.far - b.far));
      assert.deepEqual(ids(found), ids(expected), `${name} of ${item}`);
      found.forEach((row, i) => {
        if (Number.isNaN(expected[i].far)) assert.equal(row._distance, null);  // as JSON has it
        else assert.ok(Math.abs(row._distance - expected[i].far) < 1e-5, `${name} of ${item}`);
      });
    }
  }
  const bits = arrow.vectorFromArray([[255, 0], [1, 0], [0, 0]], vectors(2, new arrow.Uint8()));
  const table = await createTable(database, 'bits', new arrow.Table({ id: ints([0, 1, 2]), bits }));
  assert.deepEqual(await search(table, { _queryVector: [3, 0], _metricType: 'hamming', _select: ['id'] }), [
    { id: 1, _distance: 1 },
    { id: 2, _distance: 2 },
    { id: 0, _distance: 6 },
  ]);
  await assert.rejects(search(table, { _queryVector: [256, 0], _metricType: 'hamming' }), /^Error: Arrow error: Cast error/);
});

test('a vector column that is missing or one of several is an error', async (t) => {
  const table = await line(t);
  await assert.rejects(search(table, { _queryVector: [1, 2, 3] }), /^Error: Invalid input, No vector column found to match with the query vector dimension: 3$/);
  await assert.rejects(search(table, { _queryVector: [] }), /query vector dimension: 0/);
  await assert.rejects(search(table, { _queryVector: [1, 2], _metricType: 'hamming' }), /tamber error/);
  await assert.rejects(search(table, { _queryVector: [1, 2], _metricType: 'far' }), /Metric type 'far' is not supported/);
  const two = new arrow.Table({ a: arrow.vectorFromArray([[1, 2]], vectors(2)), b: arrow.vectorFromArray([[1, 2]], vectors(2)) });
  const ambiguous = await createTable(await connect(t), 'two', two);
  await assert.rejects(search(ambiguous, { _queryVector: [1, 2] }), /^Error: Schema Error: More than one vector columns found, .*: \["a", "b"\]$/);
});

// 2,000 vectors around 20 places.
function places() {
  const chance = random(5);
  const items = Array.from({ length: 2000 }, (_, i) =>
    Array.from({ length: 16 }, (_, j) => ((i % 20) * (j + 3)) % 11 + chance.below(1000) / 1000));
  return new arrow.Table({ id: ints(items.map((_, i) => i)), vector: arrow.vectorFromArray(items, vectors(16)) });
}

test('an index finds the nearest rows, and what became of the table since', async (t) => {
  const rows = places();
  const table = await createTable(await connect(t), 'places', rows);
  const vector = [...rows.get(77).vector];
  const near = { _queryVector: vector, _limit: 20, _select: ['id'] };
  const exact = ids(await search(table, near));
  const indexed = await tamber.tableCreateVectorIndex.call(table, { num_partitions: 10, num_sub_vectors: 4 });
  const found = await search(indexed, near);
  assert.ok(ids(found).filter((id) => exact.includes(id)).length >= 8, `${ids(found)} for ${exact}`);
  assert.deepEqual(found, found.toSorted((a, b) => a._distance - b._distance));
  // Few partitions have fewer rows than are wanted.
  const all = await search(table, { ...near, _limit: 2000, _nprobes: 1 });
  assert.equal(new Set(ids(all)).size, 2000);
  assert.deepEqual(ids(await search(table, { ...near, _filter: 'id IN (3, 77, 1999)' })).toSorted(), [1999, 3, 77]);

  await tamber.tableDelete.call(table, 'id = 77');
  assert.ok(!ids(await search(table, near)).includes(77));
  await addRows(table, new arrow.Table({ id: ints([5000]), vector: arrow.vectorFromArray([vector], vectors(16)) }));
  assert.deepEqual((await search(table, near))[0], { id: 5000, _distance: 0 });
  assert.ok(!ids(await search(table, { ...near, _fastSearch: true })).includes(5000));
  await tamber.tableCreateVectorIndex.call(table, { num_partitions: 10, num_sub_vectors: 4, metric_type: 'cosine' });
  assert.equal((await search(table, { ...near, _fastSearch: true })).length, 20);
});

test('an index that cannot be made says why', async (t) => {
  const table = await createTable(await connect(t), 'places', places());
  const create = (options) => tamber.tableCreateVectorIndex.call(table, options);
  await assert.rejects(create({ num_partitions: 4e9 }), /can not train 4000000000 centroids with 2000 vectors/);
  await assert.rejects(create({ num_sub_vectors: 5 }), /num_sub_vectors must divide vector dimension 16, but got 5/);
  await assert.rejects(create({ column: 'id' }), /An IVF PQ index cannot be created on the column `id` which has data type Int32/);
  await assert.rejects(create({ column: 'none' }), /none/);
  await create({ num_partitions: 4 });
  await assert.rejects(create({ num_partitions: 4, replace: false }), /already exists/);
});
