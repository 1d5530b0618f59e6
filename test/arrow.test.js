'use strict';

// Whatever apache-arrow writes, tables take; and what they give, it reads.

const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const arrow = require('apache-arrow');
const lz4 = require('lz4js');
const zstd = require('@bokuweb/zstd-wasm');
const { connect, createTable, plain, random, search, tamber, temporaryDirectory } = require('./support');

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
    // apache-arrow writes the nulls of all rows along with the first few.
    const few = new arrow.Table({ odd: vector(new arrow.Int32(), Array.from({ length: 40000 }, (_, i) => (i % 2 ? i : null))) }).slice(0, 2);
    const cut = file(few, { compressionType: arrow.CompressionType[type] });
    assert.deepEqual(await search(await tamber.tableCreate.call(database, 'few', cut, 'overwrite')), [{ odd: null }, { odd: 1 }]);
  }
  // An upload of some kilobytes must not take gigabytes.
  const zeros = file(new arrow.Table({ zero: arrow.makeVector(new Int32Array(17e6)) }), { compressionType: arrow.CompressionType.ZSTD });
  await assert.rejects(async () => tamber.tableCreate.call(database, 'zeros', zeros, 'create'), /unpacks to more than 67108864 bytes/);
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
  // Without values, as apache-arrow wrote booleans before 21.2 if all were null. With a nullCount of 3 it would add them.
  unknown: arrow.makeVector(arrow.makeData({ type: new arrow.Bool(), length: 3, nullCount: 2, nullBitmap: Uint8Array.of(0), data: new Uint8Array(0) })),
};
const union = [new arrow.Field('a', new arrow.Int32(), true), new arrow.Field('b', new arrow.Utf8(), true)];
const refused = [
  [map, /has type Map, which is not supported/],
  [new arrow.DenseUnion([0, 1], union), /has type Union, which is not supported/],
  [new arrow.Utf8View(), /has type Utf8View, which is not supported/],
  [new arrow.IntervalYearMonth(), /Unsupported data type: Interval/],
  [new arrow.FixedSizeList(2, item(new arrow.Utf8())), /FixedSizeList.* cannot be stored/],
  [new arrow.Dictionary(new arrow.Bool(), new arrow.Int8()), /Does not support Boolean as dictionary value type/],
];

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
  const table = await createTable(database, 'there', [{ id: 1 }]);
  for (const [type, message] of refused)
    for (const nested of [type, list(type)]) {
      // Without rows too: nobody could add any.
      const bytes = file(new arrow.Table(new arrow.Schema([item(nested)])));
      await assert.rejects(async () => tamber.tableCreate.call(database, 'refused', bytes, 'create'), message);
      await assert.rejects(async () => tamber.tableAdd.call(table, bytes, 'overwrite'), message);
    }
  assert.deepEqual(await tamber.databaseTableNames.call(database), ['t', 'there']);
  assert.deepEqual(await search(table), [{ id: 1 }]);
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

test('a column takes more values than its keys can count', async (t) => {
  // apache-arrow numbers dictionaries by their types.
  const type = new arrow.Dictionary(new arrow.Utf8(), new arrow.Int8()), other = new arrow.Dictionary(new arrow.Utf8(), new arrow.Int8());
  const hundred = (from) => {
    const ids = Array.from({ length: 100 }, (_, i) => from + i), words = ids.map((id) => `word ${id}`);
    return new arrow.Table({ id: vector(new arrow.Int32(), ids), word: vector(type, words), list: vector(list(other), words.map((word) => [word, null])) });
  };
  const table = await createTable(await connect(t), 't', hundred(0));
  for (const from of [100, 200]) await tamber.tableAdd.call(table, file(hundred(from)), 'append');
  const check = async () => {
    const rows = await search(table);
    assert.deepEqual(rows.map((row) => row.id).sort((a, b) => a - b), Array.from({ length: 300 }, (_, i) => i));
    for (const { id, word, list } of rows) assert.deepEqual([word, list], [`word ${id}`, [word, null]]);
  };
  await check();
  // Rows that lay apart are written together.
  await tamber.tableUpdate.call(table, 'id % 2 = 0', { id: 'id + 0' });
  await check();
  await tamber.tableUpdate.call(table, null, { word: "'word ' || CAST(id AS STRING)" });
  await check();
});

// Large buffers are copied by several threads.
test('many megabytes arrive whole', async (t) => {
  const values = new Int32Array(3_000_000).map((_, i) => i * 7);
  const table = await createTable(await connect(t), 't', new arrow.Table({ a: arrow.makeVector(values) }));
  const found = arrow.tableFromIPC(await tamber.tableSearch.call(table, { _prefilter: true }, false));
  let next = 0;
  for (const chunk of found.getChild('a').data)
    for (const value of chunk.values) if (value !== values[next++]) assert.fail(`row ${next - 1} is ${value}`);
  assert.equal(next, values.length);
});

// They take no bytes, so a small file could bring billions of them.
test('rows without columns are refused, no rows are not', async (t) => {
  const database = await connect(t);
  const bare = (length) => new arrow.Table([new arrow.RecordBatch(new arrow.Schema([]), arrow.makeData({ type: new arrow.Struct([]), length }))]);
  const table = await createTable(database, 't', [{ id: 1 }]);
  await assert.rejects(tamber.tableAdd.call(table, file(bare(2)), 'append'), /rows without any column cannot be added/);
  await assert.rejects(createTable(database, 'bare', bare(2)), /rows without any column cannot be added/);
  await tamber.tableAdd.call(table, file(bare(0)), 'append');
  assert.deepEqual(await search(table), [{ id: 1 }]);
});

// apache-arrow writes the values that they share once, but announces them twice. All that follows would be wrong.
test('columns made of one typed array are refused', async (t) => {
  const price = Float64Array.of(9.5, 7, 3);
  const rows = arrow.tableFromArrays({ price, old_price: price, stock: Int32Array.of(1, 2, 3) });
  const database = await connect(t);
  await assert.rejects(async () => createTable(database, 't', rows), /failed to fill whole buffer/);
});

// They write the schema first, and may leave out the mark at the end, which the last values look like here.
test('files of other writers', async (t) => {
  class Writer extends arrow.RecordBatchFileWriter {
    _writeSchema(schema) {
      super._writeSchema(schema);
      return arrow.RecordBatchWriter.prototype._writeSchema.call(this, schema);
    }
    _write(chunk) {
      return `${chunk}` === '-1,0' ? this : super._write(chunk);
    }
  }
  const writer = new Writer();
  writer.writeAll(arrow.tableFromArrays({ parent: Int32Array.of(4, 5, -1) }));
  const table = await tamber.tableCreate.call(await connect(t), 't', Buffer.from(writer.toUint8Array(true)), 'create');
  assert.deepEqual(await search(table), [{ parent: 4 }, { parent: 5 }, { parent: -1 }]);
});

// They have neither continuation markers nor the mark at the end, which these values look like.
test('files of the first versions of apache-arrow', async (t) => {
  class Writer extends arrow.RecordBatchFileWriter {
    _writeLegacyIpcFormat = true;
    _write(chunk) {
      return `${chunk}` === '0' ? this : super._write(chunk);
    }
  }
  const writer = new Writer();
  writer.writeAll(arrow.tableFromArrays({ parent: Int32Array.of(-1, 0) }));
  const table = await tamber.tableCreate.call(await connect(t), 't', Buffer.from(writer.toUint8Array(true)), 'create');
  assert.deepEqual(await search(table), [{ parent: -1 }, { parent: 0 }]);
});

// apache-arrow sends all texts of a column under one dictionary.
test('neither answers nor files tell of other rows', async (t) => {
  const directory = temporaryDirectory(t);
  for (const version of ['2.0', '2.1']) {
    const database = await tamber.databaseNew(directory, [['new_table_data_storage_version', version]]);
    const words = () => new arrow.Dictionary(new arrow.Utf8(), new arrow.Int32());
    const ids = Array.from({ length: 3000 }, (_, id) => id), others = new arrow.Struct([item(list(words()))]);
    const people = new arrow.Table({
      id: vector(new arrow.Int32(), ids),
      mail: vector(words(), ids.map((id) => `p${id}@example.org`)),
      others: vector(others, ids.map((id) => ({ item: [`q${id}@example.org`] }))),
    });
    const table = await createTable(database, `t${version[2]}`, people);
    const told = async (query) => {
      const result = await tamber.tableSearch.call(table, { _prefilter: true, ...query }, false);
      return result.toString('latin1').match(/[pq]\d+@example.org/g);
    };
    assert.deepEqual(await told({ _filter: 'id = 7' }), ['p7@example.org', 'q7@example.org']);
    assert.equal((await told({})).length, 6000);

    await tamber.tableDelete.call(table, 'id % 3 = 1');
    await tamber.tableCompactFiles.call(table, { materializeDeletions: true, materializeDeletionsThreshold: 0 });
    await tamber.tableCleanupOldVersions.call(table, 0);
    const stored = fs.readdirSync(directory, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.name.endsWith('.tamber'))
      .map((entry) => fs.readFileSync(path.join(entry.parentPath ?? entry.path, entry.name), 'latin1')).join();
    assert.doesNotMatch(stored, /[pq]1@example.org/);
    if (version === '2.0') assert.match(stored, /p2@example.org/);
    await tamber.databaseDropTable.call(database, `t${version[2]}`);
  }
});

// A type by chance, up to two levels deep, and how to make a value of it.
function anyType(r, depth) {
  if (depth === 0 || r.chance(0.5))
    return r.pick([
      [new arrow.Bool(), () => r.chance(0.5)],
      [new arrow.Int16(), () => r.below(100) - 50],
      [new arrow.Int64(), () => BigInt(r.below(1e9)) ** 2n],
      [new arrow.Float64(), () => r.below(1e6) / 7],
      [new arrow.Utf8(), () => r.pick(['', 'a', 'é', 'a longer text'])],
      [new arrow.LargeBinary(), () => Uint8Array.of(r.below(256))],
      [new arrow.DateDay(), () => new Date(86400000 * (r.below(40000) - 10000))],
      [new arrow.Dictionary(new arrow.Utf8(), new arrow.Int32()), () => r.pick(['x', 'y', ''])],
      [new arrow.FixedSizeList(2, item(new arrow.Float32())), () => [r.below(9), null]],
    ]);
  const [type, value] = anyType(r, depth - 1), [other, second] = anyType(r, depth - 1);
  const some = (make) => (r.chance(0.2) && !(type instanceof arrow.Struct) ? null : make());
  return r.pick([
    [list(type), () => Array.from({ length: r.below(4) }, () => some(value))],
    [new arrow.LargeList(item(type)), () => Array.from({ length: r.below(3) }, () => some(value))],
    // A struct that is null comes back as one of nulls, so there is none here.
    [new arrow.Struct([new arrow.Field('a', type, true), new arrow.Field('b', other, true)]), () => ({ a: some(value), b: second() })],
  ]);
}

test('tables by chance', async () => {
  const r = random(5);
  const database = await tamber.databaseNew('memory:///', []);
  for (let round = 0; round < 300; ++round) {
    const [type, value] = anyType(r, 2);
    const length = r.pick([0, 1, 9, 150]), nulls = type instanceof arrow.Struct ? 0 : r.pick([0, 0.3, 1]);
    const column = vector(type, Array.from({ length }, () => (r.chance(nulls) ? null : value())));
    const rows = new arrow.Table({ column }).slice(r.below(3));
    const result = await read(await tamber.tableCreate.call(database, 't', file(rows), 'overwrite'));
    assert.deepEqual(plain(result.toArray()), plain(rows.toArray()), `${type}, ${length} rows, round ${round}`);
  }
});
