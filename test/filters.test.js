'use strict';

// Conditions on tables that few think of.

const assert = require('node:assert/strict');
const test = require('node:test');
const arrow = require('apache-arrow');
const { addRows, connect, createTable, search, tamber } = require('./support');

const vector = (type, values) => arrow.vectorFromArray(values, type);
const integers = (...values) => vector(new arrow.Int32(), values);
const ids = async (table, condition) => (await search(table, { _filter: condition, _select: ['id'] })).map((row) => row.id);

test('columns of any name', async (t) => {
  const database = await connect(t);
  const names = ['a b', 'a"b', "a'b", 'a`b', 'Order', 'select', '', ' ', 'Ä', '日本', 'a\nb', '1', '*', '--'];
  const columns = Object.fromEntries(names.map((name, i) => [name, integers(i, null, 100 + i)]));
  const table = await createTable(database, 't', new arrow.Table({ id: integers(1, 2, 3), ...columns }));
  for (const [i, name] of names.entries()) {
    const quoted = `\`${name.replaceAll('`', '``')}\``;
    assert.deepEqual(await search(table, { _filter: `${quoted} = ${i}`, _select: [name] }), [{ [name]: i }], name);
    assert.equal(await tamber.tableCountRows.call(table, `${quoted} IS NULL`), 1, name);
    await tamber.tableUpdate.call(table, `${quoted} IS NULL`, { [name]: `${quoted} + 1` });
    await tamber.tableUpdate.call(table, `${quoted} = ${i}`, { [name]: `${quoted} + 1000` });
    assert.deepEqual(await ids(table, `${quoted} = ${i + 1000}`), [1], name);
  }
  await tamber.tableAddColumns.call(table, [{ name: 'New one', valueSql: '`a``b` + `*`' }]);
  await tamber.tableAlterColumns.call(table, [{ path: 'a b', rename: 'A  B' }]);
  await tamber.tableDropColumns.call(table, ['a`b', '']);
  assert.deepEqual(await search(table, { _filter: '`New one` = 2015', _select: ['A  B'] }), [{ 'A  B': 1000 }]);
  await assert.rejects(createTable(database, 'dots', new arrow.Table({ 'a.b': integers(1) })), /Top level field a.b cannot contain `.`/);
});

test('members of structs, whatever their names', async (t) => {
  const field = (name, type = new arrow.Int32()) => new arrow.Field(name, type, true);
  const inner = new arrow.Struct([field('In Side'), field('b.c')]);
  const meta = vector(new arrow.Struct([field('A b'), field('x'), field('Deep', inner)]), [
    { 'A b': 1, x: null, Deep: { 'In Side': 5, 'b.c': 6 } },
    { 'A b': null, x: 2, Deep: { 'In Side': null, 'b.c': null } },
  ]);
  const table = await createTable(await connect(t), 't', new arrow.Table({ id: integers(1, 2), Meta: meta }));
  for (const condition of ['`Meta`.`A b` = 1', "`Meta`['A b'] = 1", '`Meta`.Deep.`In Side` > 4', '`Meta`.x IS NULL',
    '`Meta`.Deep.`b.c` = 6'])
    assert.deepEqual(await ids(table, condition), [1], condition);
  assert.deepEqual(await search(table, { _select: ['Meta.Deep.b.c'], _filter: 'id = 1' }), [{ 'Meta.Deep.b.c': 6 }]);
  await tamber.tableUpdate.call(table, '`Meta`.Deep.`b.c` = 6', { id: '`Meta`.Deep.`b.c` + 1' });
  assert.deepEqual(await ids(table), [2, 7]);
  await tamber.tableDelete.call(table, '`Meta`.Deep.`b.c` IS NULL');
  assert.equal(await tamber.tableCountRows.call(table, '`Meta`.Deep.`b.c` = 6'), 1);
});

test('rows by the ids that a search gave', async (t) => {
  const table = await createTable(await connect(t), 't', [{ id: 1 }, { id: 2 }, { id: 3 }, { id: 4 }]);
  const [first, second] = await search(table, { _select: ['_rowid', '_rowaddr'], _filter: 'id IN (2, 3)' });
  await tamber.tableDelete.call(table, `_rowid = ${first._rowid}`);
  await tamber.tableDelete.call(table, `_rowaddr = ${second._rowaddr}`);
  assert.deepEqual(await ids(table), [1, 4]);
  await assert.rejects(search(table, { _select: ['no'] }), /TamberError\(Schema\): Column no does not exist/);
});

test('no rows, and rows of nothing but null', async (t) => {
  const database = await connect(t);
  const columns = (length) => {
    const nulls = Array(length).fill(null);
    return new arrow.Table({
      id: vector(new arrow.Int32(), nulls.map((_, i) => i)),
      n: vector(new arrow.Null(), nulls),
      s: vector(new arrow.Utf8(), nulls),
      k: vector(new arrow.Dictionary(new arrow.Utf8(), new arrow.Int32()), nulls),
      l: vector(new arrow.List(new arrow.Field('item', new arrow.Int32(), true)), nulls),
    });
  };
  // Condition, and which of the rows 0 and 1 it finds.
  const cases = [
    ['n IS NULL AND s IS NULL AND k IS NULL AND l IS NULL', [0, 1]],
    ["s = 'a' OR k = 'a' OR s = s OR k LIKE '%' OR l[1] = 1 OR length(k) >= 0", []],
    ["NOT (s = 'a')", []],
    ["k IN ('a', 'b') OR id = 1", [1]],
    ["coalesce(k, s, 'x') = 'x'", [0, 1]],
    ['n', []],
    ['true', [0, 1]],
  ];
  const table = await createTable(database, 't', columns(0));
  for (const [condition] of cases) assert.deepEqual(await ids(table, condition), [], condition);
  await addRows(table, columns(2));
  for (const [condition, expected] of cases) assert.deepEqual(await ids(table, condition), expected, condition);
});

test('the largest and smallest values', async (t) => {
  const most = 2n ** 63n - 1n;
  const table = await createTable(await connect(t), 't', new arrow.Table({
    id: integers(1, 2, 3),
    i: vector(new arrow.Int64(), [most, -most - 1n, 0n]),
    u: vector(new arrow.Uint64(), [2n ** 64n - 1n, 0n, 2n ** 63n]),
    f: vector(new arrow.Float64(), [Number.MAX_VALUE, Number.MIN_VALUE, -Infinity]),
    s: vector(new arrow.Utf8(), ['x'.repeat(3_000_000), '', '\0']),
  }));
  const cases = [
    ['i = 9223372036854775807', [1]],
    ['i < -9223372036854775807', [2]],
    ['i < u', [1, 2, 3]],
    ['u > 9223372036854775807', [1, 3]],
    ["u = CAST('18446744073709551615' AS BIGINT UNSIGNED)", [1]],
    ['i % -1 = 0', [1, 2, 3]],
    ['f > 1.7e308', [1]],
    ['f = 5e-324', [2]],
    ['f * 10 > 1.7976931348623157e308', [1]],
    ['length(s) = 3000000', [1]],
    [`s = '${'x'.repeat(3_000_000)}'`, [1]],
    ["s LIKE '%xy%'", []],
  ];
  for (const [condition, expected] of cases) assert.deepEqual(await ids(table, condition), expected, condition.slice(0, 99));
  // What has no value is an error, never another value.
  for (const condition of ['i + 1 > 0', '-i > 0', 'abs(i) > 0', 'i / -1 > 0', 'i * 2 > 0', 'CAST(i AS INT) = 0', 'CAST(f AS BIGINT) > 0'])
    await assert.rejects(ids(table, condition), /overflow|Can't cast/, condition);
});

test('100,000 terms', async (t) => {
  const table = await createTable(await connect(t), 't', [{ id: 0, s: 'a' }, { id: 99_999, s: 'b' }, { id: 100_000, s: 'b' }]);
  const terms = (make, by) => Array.from({ length: 100_000 }, (_, i) => make(i)).join(by);
  const either = terms((i) => `id = ${i}`, ' OR ');
  assert.deepEqual(await ids(table, either), [0, 99_999]);
  assert.deepEqual(await ids(table, `NOT (${either})`), [100_000]);
  assert.deepEqual(await ids(table, terms((i) => `(s = 'b' AND id = ${i})`, ' OR ')), [99_999]);
  assert.deepEqual(await ids(table, terms((i) => `id <> ${i}`, ' AND ')), [100_000]);
  assert.deepEqual(await ids(table, `id NOT IN (${terms((i) => i, ', ')})`), [100_000]);
  await tamber.tableDelete.call(table, either);
  assert.deepEqual(await ids(table), [100_000]);
  // Depth has its limit.
  for (const condition of [`${'('.repeat(100_000)}id${')'.repeat(100_000)} > 0`, `${'NOT '.repeat(100_000)}true`, `id${' + 1'.repeat(100_000)} > 0`])
    await assert.rejects(ids(table, condition), /recursion limit exceeded/);
});
