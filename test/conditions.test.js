'use strict';

// The same conditions on the same rows, here and in DuckDB, find the same ones.

const assert = require('node:assert/strict');
const test = require('node:test');
const arrow = require('apache-arrow');
const { DuckDBInstance } = require('@duckdb/node-api');
const { createTable, random, tamber } = require('./support');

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
async function find(condition) {
  const [result, count] = await Promise.all([
    tamber.tableSearch.call(ours, { _prefilter: true, _select: ['id'], _filter: condition }, false),
    tamber.tableCountRows.call(ours, condition),
  ]);
  const ids = [...(arrow.tableFromIPC(result).getChild('id') ?? [])];
  assert.equal(count, ids.length, `the count of ${condition}`);
  return ids;
}
async function both(condition, there = condition) {
  const attempt = (rows) => rows.then((ids) => `${ids.map(Number)}`, (error) => `refused: ${error.message}`);
  return Promise.all([
    attempt(find(condition)),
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
    'i32::BIGINT = i64', "TRY_CAST('3' AS INT) = i32", 'CAST(b AS INT) = 1', 'CAST(f64 AS BOOLEAN) IS NULL', ['is_valid(i32)', 'i32 IS NOT NULL'],
    ["arrow_cast(i32, 'Int64') = i64", 'i32 = i64'], ["s = \"it's\"", "s = 'it''s'"], 'i32 /* of all */ > 0', ["named_struct('y', i32)['y'] = 3", 'i32 = 3'],
    "p['x'] = 1", 'p.x IN (1, 2)', 'l = [1, 2]', 'l[-1] = 2', 'l[9] IS NULL', ['array_element(l, 2) = 1', 'l[2] = 1'],
    ['array_has_any(l, [1, 2])', 'list_has_any(l, [1, 2])'], ['array_has_any(l, [NULL, 1, NULL])', 'list_has_any(l, [NULL, 1, NULL])'],
    ['array_has_all(l, [1, 2])', 'list_has_all(l, [1, 2])'],
    'i32 IN (i8, u8, 3)', 'i32 NOT IN (p.x, 3)', 'i32 BETWEEN i8 AND 5', '(i32 > 3) = b', 'i32 IS NULL = b', "(s LIKE 'a%') IS NULL", '1 = 2', 'NULL',
    "s LIKE 'a!_b' ESCAPE '!'", "s LIKE '%%'", "s LIKE ''", "t LIKE '日_'", 'f64 <> f64', 'round(f64, 1) = 3.7', 'abs(f64) > 2', 'greatest(s, t) = s',
    "regexp_replace(s, '(a)(b)', '\\2\\1', 'g') = 'bac'", "rtrim(s, 'bc') = 'a'", "substr(s, 0, 2) = 'a'", "strpos(s, '本') = 2", "concat(s, i32) = 'a1'",
    "date_part('quarter', d) = 4", "date_part('week', ts) = 53", "date_part('dow', d) = 0", "date_part('isodow', d) = 7", "date_part('doy', d) = 60",
    "date_part('epoch', ts) < 0", "date_part('century', d) = 19", "date_trunc('week', d) = DATE '2024-01-29'", "date_trunc('hour', ts) = TIMESTAMP '1969-12-31 23:00:00'",
    // Where we mean something else. Positions before a text's beginning are just that; there they count from its end.
    ['substr(s, -1) = s', 's IS NOT NULL'],
    // A century begins with its year 1, as date_part has it.
    ["date_trunc('century', ts) = TIMESTAMP '2001-01-01 00:00:00'", "ts >= '2001-01-01'"],
    // A negative number's root is no number, and no failure.
    ['sqrt(i32) < 9', 'i32 >= 0'],
    // Numbers with a point are doubles, not decimals.
    ['0.1 + 0.2 > 0.3', 'true'],
  ];
  for (const one of cases) {
    const [got, expected] = await both(...[one].flat());
    assert.ok(!expected.startsWith('refused'), `${one}: ${expected}`);
    assert.equal(got, expected, `${one}`);
  }
});

test('two thousand conditions by chance', async () => {
  const r = random(2026);
  // One of several texts, of which only the chosen one is made.
  const any = (...makers) => r.pick(makers)();
  const number = (depth) =>
    depth <= 0 || r.chance(0.5) ? r.pick(['i8', 'i32', 'i64', 'u8', 'u32', 'f32', 'f64', 'p.x'])
    : any(
        () => r.pick(['0', '1', '-1', '5', '2.5']),
        () => `${r.pick(['abs', 'floor', 'round'])}(${number(depth - 1)})`,
        () => `length(${string(depth - 1)})`,
        () => `strpos(${string(depth - 1)}, ${string(0)})`,
        () => r.pick(['l[1]', 'array_length(l)', 'CAST(b AS INT)', "date_part('year', d)"]),
        () => `${r.pick(['coalesce', 'nullif', 'greatest', 'least'])}(${number(depth - 1)}, ${number(0)})`,
        () => `(CAST(${r.pick(['i8', 'i32'])} AS BIGINT) ${r.pick(['+', '-', '*'])} ${r.pick(['i32', '3'])})`,
        () => `(CAST(i32 AS BIGINT) ${r.pick(['/', '%'])} ${r.pick(['2', '-3'])})`);
  const string = (depth) =>
    depth <= 0 || r.chance(0.6) ? r.pick(['s', 't', 'k', 'p.name', "'a'", "'abc'", "''"])
    : any(
        () => `${r.pick(['lower', 'upper', 'ltrim', 'rtrim'])}(${string(depth - 1)})`,
        () => `(${string(depth - 1)} || ${string(0)})`,
        () => `${r.pick(['coalesce', 'nullif', 'concat', 'greatest'])}(${string(depth - 1)}, ${string(0)})`,
        () => `replace(${string(depth - 1)}, ${r.pick(["'a'", "'b'", "''"])}, 'x')`,
        () => `substr(${string(depth - 1)}, ${r.pick(['0', '1', '2'])}, ${r.pick(['0', '1', '99'])})`);
  const moment = () => r.pick(['ts', 'ts', 'd', 'd', "TIMESTAMP '2021-01-03 10:00:00'", "coalesce(d, DATE '1970-01-01')", 'CAST(ts AS DATE)']);
  const compare = () => r.pick(['=', '<>', '<', '<=', '>', '>=']);
  const simple = (depth) =>
    any(
      () => `${r.pick(['i8', 'i32', 'i64', 'f32', 'f64'])} ${compare()} ${r.pick(['0', '1', '-1', '5'])}`,
      () => `${number(depth)} ${compare()} ${number(depth)}`,
      () => `${string(depth)} ${compare()} ${string(depth)}`,
      () => `${moment()} ${compare()} ${moment()}`,
      () => `${string(1)} ${r.pick(['LIKE', 'NOT LIKE', 'ILIKE'])} '${r.pick(['a%', '%b%', '_', '%', 'a_c', 'É%', '', '%a'])}'`,
      () => `${r.pick(['i32', 'i32 + 1'])} ${r.pick(['IN', 'NOT IN'])} (${Array.from({ length: 1 + r.below(10) }, () => r.pick(['0', '1', '2', '-4', '7', 'NULL']))})`,
      () => `${string(1)} ${r.pick(['IN', 'NOT IN'])} ('a', ${r.pick(["'abc'", 'NULL'])})`,
      () => `i64 ${r.pick(['BETWEEN', 'NOT BETWEEN'])} ${r.pick(['-5', 'i32'])} AND ${r.pick(['1', 'NULL'])}`,
      () => `(${r.pick([number(1), string(1), 'b', 'd', 'l'])}) IS ${r.pick(['NULL', 'NOT NULL'])}`,
      () => r.pick(['b', 'NULL', 'TRUE', 'b <> (i32 > 0)', "d > DATE '2000-01-01'"]));
  const condition = (depth) =>
    depth <= 0 || r.chance(0.3) ? simple(depth)
    : r.chance(0.2) ? `NOT (${condition(depth - 1)})`
    : r.chance(0.1) ? `(${condition(depth - 1)}) IS ${r.pick(['TRUE', 'NOT TRUE', 'FALSE', 'NOT FALSE'])}`
    : Array.from({ length: 2 + r.below(3) }, () => `(${condition(depth - 1)})`).join(r.pick([' AND ', ' OR ']));
  let compared = 0;
  const compareNext = async () => {
    const text = condition(3);
    const [got, expected] = await both(text);
    // What one side finds no meaning in, such as a column of integers compared with 2.5, is nothing to compare.
    if (expected.startsWith('refused') || got.startsWith('refused')) return;
    ++compared;
    assert.equal(got, expected, text);
  };
  for (let i = 0; i < 100; ++i) await Promise.all(Array.from({ length: 20 }, compareNext));
  assert.ok(compared > 1600, `${compared} were understood by both`);
});
