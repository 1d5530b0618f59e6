'use strict';

// The same conditions on the same rows, here and in DuckDB, find the same ones.

const assert = require('node:assert/strict');
const test = require('node:test');
const arrow = require('apache-arrow');
const { DuckDBInstance } = require('@duckdb/node-api');
const { connect, createTable, tamber } = require('./support');

function random(seed) {
  let state = seed;
  const next = () => (state = (state * 48271) % 2147483647) / 2147483647;
  const below = (count) => Math.floor(next() * count);
  return { chance: (share) => next() < share, below, pick: (items) => items[below(items.length)] };
}

const words = ['', 'a', 'A', 'abc', 'aBc', 'b', 'ba', 'hello world', '100%', 'a_b', 'axb', 'Été', 'été', '日本', ' padded ', "it's", '1.5'];
const days = ['2024-01-31', '2024-02-29', '1969-12-31', '1970-01-01', '2000-01-01', '1900-03-01'];
const moments = ['2024-01-31T12:30:45.123Z', '1969-12-31T23:59:59.999Z', '1970-01-01T00:00:00.000Z', '2021-01-03T10:00:00.000Z'];
const text = new arrow.Utf8();
const list = new arrow.List(new arrow.Field('item', new arrow.Int32(), true));
const place = new arrow.Struct([new arrow.Field('x', new arrow.Int32(), true), new arrow.Field('name', text, true)]);
// Column: its type here, its type there, and its values.
const columns = {
  i8: [new arrow.Int8(), 'TINYINT', (r) => r.below(256) - 128],
  i32: [new arrow.Int32(), 'INTEGER', (r) => r.below(21) - 10],
  i64: [new arrow.Int64(), 'BIGINT', (r) => r.pick([0n, 1n, -1n, 5n, 1000000000000n, -3n])],
  u8: [new arrow.Uint8(), 'UTINYINT', (r) => r.below(256)],
  u32: [new arrow.Uint32(), 'UINTEGER', (r) => r.pick([0, 1, 2, 5, 4294967295])],
  f32: [new arrow.Float32(), 'FLOAT', (r) => r.pick([0, 0.5, -1.5, 2, NaN, Infinity])],
  f64: [new arrow.Float64(), 'DOUBLE', (r) => r.pick([0, -0, 0.5, -1.5, 2.5, 3.7, NaN, -Infinity])],
  s: [text, 'VARCHAR', (r) => r.pick(words)],
  t: [text, 'VARCHAR', (r) => r.pick(words)],
  k: [new arrow.Dictionary(text, new arrow.Int16()), 'VARCHAR', (r) => r.pick(words.slice(0, 7))],
  b: [new arrow.Bool(), 'BOOLEAN', (r) => r.chance(0.5)],
  d: [new arrow.DateDay(), 'DATE', (r) => new Date(r.pick(days))],
  ts: [new arrow.TimestampMillisecond(), 'TIMESTAMP_MS', (r) => new Date(r.pick(moments))],
  l: [list, 'INTEGER[]', (r) => Array.from({ length: r.below(4) }, () => r.below(4))],
  p: [place, 'STRUCT(x INTEGER, name VARCHAR)', (r) => ({ x: r.below(4), name: r.pick(['x', 'y', 'xy']) })],
};

const literal = (value) =>
  value === null ? 'NULL'
  : Array.isArray(value) ? `[${value.map(literal)}]`
  : value instanceof Date ? `'${value.toISOString().slice(0, -1)}'`
  : typeof value === 'object' ? `{${Object.entries(value).map(([key, item]) => `'${key}': ${literal(item)}`)}}`
  : typeof value === 'bigint' || typeof value === 'boolean' ? `${value}`
  : `'${Object.is(value, -0) ? '-0.0' : value}'`.replace(/(?<=.)'(?=.)/g, "''");

// Selects by a condition on both sides; gives the ids, or that it was refused.
let ours, theirs;
async function both(condition, there = condition) {
  const attempt = (rows) => rows.then((ids) => `${ids.map(Number)}`, (error) => `refused: ${error.message}`);
  return Promise.all([
    attempt(tamber.tableSearch.call(ours, { _prefilter: true, _select: ['id'], _filter: condition }, false)
      .then((result) => [...arrow.tableFromIPC(result).getChild('id') ?? []])),
    attempt(theirs.runAndReadAll(`SELECT id FROM t WHERE (${there}) ORDER BY id`).then((result) => result.getRows().flat())),
  ]);
}

test.before(async (t) => {
  const r = random(7), count = 300, data = { id: Array.from({ length: count }, (_, i) => i) };
  for (const [name, [, , value]] of Object.entries(columns))
    data[name] = data.id.map(() => (r.chance(0.15) ? null : value(r)));
  const vectors = { id: arrow.vectorFromArray(data.id, new arrow.Int32()) };
  for (const [name, [type]] of Object.entries(columns)) vectors[name] = arrow.vectorFromArray(data[name], type);
  const database = await tamber.databaseNew('memory:///', []);
  ours = await createTable(database, 't', new arrow.Table(vectors));

  theirs = await (await DuckDBInstance.create()).connect();
  await theirs.run("SET TimeZone = 'UTC'; SET integer_division = true");
  await theirs.run(`CREATE TABLE t (id INTEGER, ${Object.entries(columns).map(([name, [, type]]) => `${name} ${type}`)})`);
  const rows = data.id.map((id) => `(${[id, ...Object.keys(columns).map((name) => literal(data[name][id]))]})`);
  await theirs.run(`INSERT INTO t VALUES ${rows}`);
});

test('every construct and function', async () => {
  const cases = [
    'i32 = 1', 'i32 <> 1', '3 >= i32', 'i32 + i64 * 2 > 4', 'i32 % 3 = 1', '-i32 > 2', 'i32 <> 0 AND 7 / i32 = 2',
    'f64 = 0', 'f64 > 2.5', 'f32 < u8', 'f64 = f32', 'i64 = i32', 'u32 > i32', 'f64 IN (0, 2.5)', "f64 = CAST('NaN' AS DOUBLE)",
    'b', 'NOT b', 'b = true', 'b IS NOT TRUE', 'b IS FALSE', 'b IS NULL', 'b OR NULL', 'b AND NULL', 'NOT (i32 = 1 AND b)',
    'i32 IN (1, 2, NULL)', 'i32 NOT IN (1, 2)', 'i32 NOT IN (1, NULL)', 'i32 BETWEEN -2 AND 1 + 2', 'i32 NOT BETWEEN 0 AND NULL',
    "s = 'abc'", "s < 'b'", 's = t', 'k = s', "k = 'a'", "k IN ('a', 'b')", "s || k = 'abca'",
    "s LIKE 'a%'", "s LIKE '_t_'", "s NOT LIKE '%b%'", "s LIKE '100!%' ESCAPE '!'", "s ILIKE 'ÉT%'", "k LIKE '%b%'",
    "d = DATE '2024-01-31'", "DATE '1970-01-01' > d", 'ts > d', "ts >= TIMESTAMP '1970-01-01 00:00:00'", "CAST(ts AS DATE) = '2024-01-31'",
    "date_part('year', d) = 2024", "date_part('month', ts) = 1", "date_part('second', ts) = 45", "date_trunc('month', d) = DATE '2024-01-01'",
    'p.x = 1', "p.name = 'xy'", 'p.x IS NULL', 'l[1] = 2', 'l IS NULL', 'array_length(l) > 2',
    'CAST(f64 AS STRING) IS NULL', "CAST(i32 AS STRING) = '5'", "CAST('5' AS INT) = i32", 'CAST(i32 AS DOUBLE) / 4 > 1.5',
    "lower(s) = 'abc'", "upper(k) = 'ABC'", 'length(s) = 3', 'char_length(s) > 4', "ltrim(s) = 'padded '", "rtrim(s) = ' padded'",
    "substr(s, 2) = 'bc'", "substr(s, 2, 1) = 'b'", "strpos(s, 'b') = 2", "replace(s, 'a', 'x') = 'xbc'", "concat(s, t) = 'aa'",
    "starts_with(s, 'a')", "ends_with(s, 'c')", "contains(s, 'b')", "regexp_replace(s, 'b+', 'x') = 'axc'",
    'abs(i32) = 3', 'round(f64) = 4', 'ceil(f64) = 3', 'floor(f64) = 2', 'f64 >= 0 AND sqrt(f64) > 1', 'power(i32, 2) = 9', 'exp(i32) < 1',
    'i32 > 0 AND ln(i32) > 1', 'i32 > 0 AND log10(i32) = 1', 'coalesce(i32, i64, 7) = 7', 'nullif(i32, 1) IS NULL', 'greatest(i32, i64) = 1', 'least(i32, i64) = -1',
    ['regexp_like(s, \'^A\', \'i\')', "regexp_matches(s, '^A', 'i')"], ["regexp_match(s, 'b.$')", "regexp_matches(s, 'b.$')"],
    ["btrim(s) = 'padded'", "trim(s) = 'padded'"], ['array_has(l, 2)', 'list_contains(l, 2)'], ['`i32` = 1', 'i32 = 1'], ['i32 == 1', 'i32 = 1'],
    ['ts < now()', 'ts < now()::TIMESTAMP'], ['to_timestamp(0) = ts', "ts = '1970-01-01'"],
  ];
  for (const one of cases) {
    const [got, expected] = await both(...[one].flat());
    assert.ok(!expected.startsWith('refused'), `${one}: ${expected}`);
    assert.equal(got, expected, `${one}`);
  }
});

test('a thousand conditions by chance', async () => {
  const r = random(2026);
  const number = (depth) =>
    depth <= 0 || r.chance(0.5) ? r.pick(['i8', 'i32', 'i64', 'u8', 'u32', 'f32', 'f64', 'p.x'])
    : r.pick([() => r.pick(['0', '1', '-1', '5', '2.5']), () => `abs(${number(depth - 1)})`, () => `length(${string(depth - 1)})`,
        () => `coalesce(${number(depth - 1)}, ${number(0)})`, () => `(CAST(i8 AS BIGINT) ${r.pick(['+', '-', '*'])} ${r.pick(['i32', '3'])})`])();
  const string = (depth) =>
    depth <= 0 || r.chance(0.6) ? r.pick(['s', 't', 'k', 'p.name', "'a'", "'abc'", "''"])
    : r.pick([() => `lower(${string(depth - 1)})`, () => `(${string(depth - 1)} || ${string(0)})`, () => `coalesce(${string(depth - 1)}, 'a')`])();
  const compare = () => r.pick(['=', '<>', '<', '<=', '>', '>=']);
  const simple = (depth) =>
    r.pick([
      () => `${r.pick(['i8', 'i32', 'i64', 'f32', 'f64'])} ${compare()} ${r.pick(['0', '1', '-1', '5'])}`,
      () => `${number(depth)} ${compare()} ${number(depth)}`,
      () => `${string(depth)} ${compare()} ${string(depth)}`,
      () => `${r.pick(['s', 't', 'k'])} ${r.pick(['LIKE', 'NOT LIKE', 'ILIKE'])} '${r.pick(['a%', '%b%', '_', '%', 'a_c', 'É%', ''])}'`,
      () => `i32 ${r.pick(['IN', 'NOT IN'])} (${Array.from({ length: 1 + r.below(10) }, () => r.pick(['0', '1', '2', '-4', '7', 'NULL']))})`,
      () => `${r.pick(['s', 'k'])} ${r.pick(['IN', 'NOT IN'])} ('a', ${r.pick(["'abc'", 'NULL'])})`,
      () => `i64 ${r.pick(['BETWEEN', 'NOT BETWEEN'])} ${r.pick(['-5', '0'])} AND ${r.pick(['1', 'NULL'])}`,
      () => `(${r.pick([number(1), string(1), 'b', 'd'])}) IS ${r.pick(['NULL', 'NOT NULL'])}`,
      () => r.pick(['b', 'NULL', 'TRUE', "d > DATE '2000-01-01'", 'ts < d']),
    ])();
  const condition = (depth) =>
    depth <= 0 || r.chance(0.3) ? simple(depth)
    : r.chance(0.2) ? `NOT (${condition(depth - 1)})`
    : r.chance(0.1) ? `(${condition(depth - 1)}) IS ${r.pick(['TRUE', 'NOT TRUE', 'FALSE', 'NOT FALSE'])}`
    : Array.from({ length: 2 + r.below(3) }, () => `(${condition(depth - 1)})`).join(r.pick([' AND ', ' OR ']));
  let compared = 0;
  for (let i = 0; i < 1000; ++i) {
    const text = condition(3);
    const [got, expected] = await both(text);
    // What one side finds no meaning in, such as a text compared with a number, is nothing to compare.
    if (expected.startsWith('refused') || got.startsWith('refused')) continue;
    ++compared;
    assert.equal(got, expected, text);
  }
  assert.ok(compared > 900, `${compared} were understood by both`);
});
