'use strict';

// Whatever apache-arrow writes, tables take; and what they give, it reads.

const assert = require('node:assert/strict');
const test = require('node:test');
const arrow = require('apache-arrow');
const lz4 = require('lz4js');
const zstd = require('@bokuweb/zstd-wasm');
const { connect, createTable, plain, search, tamber } = require('./support');

const file = (table, options) => Buffer.from(arrow.RecordBatchFileWriter.writeAll(table, options).toUint8Array(true));
const read = async (table) => arrow.tableFromIPC(await tamber.tableSearch.call(table, { _prefilter: true }, false));

test('compressed files', async (t) => {
  await zstd.init();
  arrow.compressionRegistry.set(arrow.CompressionType.ZSTD, { encode: (bytes) => zstd.compress(bytes), decode: (bytes) => zstd.decompress(bytes) });
  arrow.compressionRegistry.set(arrow.CompressionType.LZ4_FRAME, { encode: (bytes) => lz4.compress(bytes), decode: (bytes) => lz4.decompress(bytes) });
  const rows = Array.from({ length: 5000 }, (_, id) => ({ id, text: `row ${id % 10}`, flag: id % 3 ? true : null }));
  const table = arrow.tableFromJSON(rows), database = await connect(t);
  for (const type of ['ZSTD', 'LZ4_FRAME']) {
    const bytes = file(table, { compressionType: arrow.CompressionType[type] });
    assert.ok(bytes.length < file(table).length / 2, type);
    assert.deepEqual(await search(await tamber.tableCreate.call(database, type, bytes, 'create')), rows);
  }
});

const item = (type) => new arrow.Field('item', type, true);
const list = (type) => new arrow.List(item(type));
const vector = (type, values) => arrow.vectorFromArray(values, type);
const struct = new arrow.Struct([new arrow.Field('a', new arrow.Int32(), true), new arrow.Field('b', list(new arrow.Utf8()), true)]);
const map = new arrow.Map_(new arrow.Field('entries', new arrow.Struct([new arrow.Field('key', new arrow.Utf8(), false), new arrow.Field('value', new arrow.Int32(), true)]), false));
const decimal = arrow.makeVector(arrow.makeData({ type: new arrow.Decimal(2, 20, 128), length: 3, data: Uint32Array.of(150, 0, 0, 0, 0, 0, 0, 0, 0xffffff1f, 0xffffffff, 0xffffffff, 0xffffffff) }));

// Each column has three rows, some of them null.
const kept = {
  int8: vector(new arrow.Int8(), [-128, null, 127]),
  uint64: vector(new arrow.Uint64(), [0n, null, 2n ** 64n - 1n]),
  float16: vector(new arrow.Float16(), [1.5, null, -2]),
  float64: vector(new arrow.Float64(), [Number.MAX_VALUE, null, -0.5]),
  decimal,
  largeText: vector(new arrow.LargeUtf8(), ['日本', null, '']),
  largeBinary: vector(new arrow.LargeBinary(), [Uint8Array.of(0), null, Uint8Array.of(1, 2)]),
  fixed: vector(new arrow.FixedSizeBinary(2), [Uint8Array.of(1, 2), null, Uint8Array.of(3, 4)]),
  date: vector(new arrow.DateMillisecond(), [new Date(0), null, new Date('2024-02-29')]),
  second: vector(new arrow.TimeSecond(), [1, null, 86399]),
  nano: vector(new arrow.TimeNanosecond(), [1n, null, 2n]),
  stamp: vector(new arrow.TimestampMicrosecond('Europe/Berlin'), [1, null, -1]),
  duration: vector(new arrow.DurationMillisecond(), [1n, null, -1n]),
  lists: vector(list(list(new arrow.Int16())), [[[1, null], []], null, [[2]]]),
  structs: vector(struct, [{ a: 1, b: ['x', null] }, { a: null, b: null }, { a: 2, b: [] }]),
  numbers: vector(new arrow.Dictionary(new arrow.Int32(), new arrow.Int8()), [7, null, 7]),
  nothing: vector(new arrow.Null(), [null, null, null]),
};
const refused = {
  map: vector(map, [new Map([['x', 1]]), null, new Map()]),
  interval: arrow.makeVector(arrow.makeData({ type: new arrow.IntervalYearMonth(), length: 1, data: new Int32Array(1) })),
};

test('types that tables hold come back as they went in, others are refused', async (t) => {
  const database = await connect(t);
  for (const [name, column] of Object.entries(kept)) {
    const rows = new arrow.Table({ id: vector(new arrow.Int32(), [1, 2, 3]), [name]: column });
    for (const part of [rows, rows.slice(1, 3), rows.slice(0, 0)]) {
      const result = await read(await tamber.tableCreate.call(database, 't', file(part), 'overwrite'));
      assert.deepEqual(plain(result.toArray()), plain(part.toArray()), name);
      assert.equal(`${result.schema.fields[1].type}`, `${column.type}`, name);
    }
  }
  for (const [name, column] of Object.entries(refused)) {
    await assert.rejects(async () => createTable(database, name, new arrow.Table({ [name]: column })), /has type Map, which is not supported|Unsupported data type: Interval/);
    assert.ok(!(await tamber.databaseTableNames.call(database)).includes(name));
  }
});

test('batches of any number and size, with a dictionary that grows', async (t) => {
  const database = await connect(t);
  const type = new arrow.Dictionary(new arrow.Utf8(), new arrow.Int32());
  const schema = new arrow.Schema([new arrow.Field('word', type, true)]);
  const first = vector(new arrow.Utf8(), ['a', 'b']), grown = first.concat(vector(new arrow.Utf8(), ['c', 'd']));
  const batch = (dictionary, words) => {
    const keys = arrow.makeData({ type, dictionary, length: words.length, data: Int32Array.from(words, (word) => 'abcd'.indexOf(word)) });
    return new arrow.RecordBatch(schema, arrow.makeData({ type: new arrow.Struct(schema.fields), length: words.length, children: [keys] }));
  };
  const cases = [
    [],
    [[first, 'ab']],
    [[first, ''], [first, 'b'], [first, '']],
    [[first, 'ba'], [grown, 'dbc'], [grown, 'a']],
  ];
  for (const batches of cases) {
    const bytes = file(new arrow.Table(schema, batches.map(([dictionary, words]) => batch(dictionary, [...words]))));
    const expected = batches.flatMap(([, words]) => [...words].map((word) => ({ word })));
    const table = await tamber.tableCreate.call(database, 't', bytes, 'overwrite');
    assert.deepEqual(await search(table), expected);
    await tamber.tableAdd.call(table, bytes, 'append');
    assert.deepEqual(await search(table), [...expected, ...expected]);
  }
});
