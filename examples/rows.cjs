// @ts-nocheck
'use strict';

// Turns objects into what Tamber takes, and refuses what doesn't fit. Copy this file into your project:
//
//   const rows = require('./rows.cjs')(arrow, { id: new arrow.Int32(), text: new arrow.Utf8() }, 'id');
//   await tamber.tableAdd.call(table, rows([{ id: 1, text: 'Water the tomatoes' }]), 'append');

const { inspect } = require('node:util');

const isInteger = (value, type) => new type.ArrayType([value])[0] === value;
const isDate = (value) => Number.isFinite(value.valueOf());  // a search gives dates as numbers
// What fits into a column, by the kind of its type. In place of anything else, `apache-arrow` would store another value.
const fits = {
  Int: isInteger,
  Time: isInteger,
  Float: (value) => typeof value === 'number' && !Number.isNaN(value),
  Bool: (value) => typeof value === 'boolean',
  Utf8: (value) => typeof value === 'string',
  Binary: (value) => ArrayBuffer.isView(value),
  FixedSizeBinary: (value, type) => value.byteLength === type.byteWidth,
  Date: isDate,
  Timestamp: isDate,
  List: (value) => typeof value === 'object' && Symbol.iterator in value,
  FixedSizeList: (value, type) => value.length === type.listSize,
  // No array, no map, and no promise that lacks an `await`.
  Struct: (value) => typeof value === 'object' && !(Symbol.iterator in value) && typeof value.then !== 'function',
};

// `arrow`: the package `apache-arrow`. `columns`: the type of each column. `key`: the one by which upserts know a row, or
// `null` if there is none.
module.exports = function makeRows(arrow, columns, key) {
  if (key !== null && !columns[key]) throw new TypeError(`\`columns\` has no ${key}, which is to be the key`);

  // Lists that a search gave become arrays, and members that a struct lacks null.
  function plain(value, { type, nullable }) {
    if (value == null && nullable) return null;
    type = type.dictionary ?? type;
    const kind = arrow.Type[type.typeId].replace('Large', '');
    if (value == null || fits[kind]?.(value, type) === false)
      throw new TypeError(`${inspect(value ?? null).slice(0, 50)} doesn't fit ${type}`);
    // Searches give texts without a byte order mark, and would no longer find those that have one.
    if (kind === 'Utf8') return value.replace(/^\uFEFF+/, '');
    if (kind === 'Struct')
      return Object.fromEntries(type.children.map((member) => [member.name, plain(value[member.name], member)]));
    return type.children ? Array.from(value, (item) => plain(item, type.children[0])) : value;
  }

  function column(objects, name) {
    const type = columns[name], size = type?.listSize;
    if (!type) throw new TypeError(`\`columns\` has no ${name}`);
    const values = objects.map((object) => object[name] ?? null);
    const isWhole = (value) =>
      value === null || (value.length === size && value.findIndex?.((item) => !Number.isFinite(item)) === -1);
    if (!size || !(type.children[0].type instanceof arrow.Float32) || !values.every(isWhole))
      return arrow.vectorFromArray(values.map((value, i) => {
        try {
          return plain(value, { type, nullable: true });
        } catch (error) {
          throw new TypeError(`${name} of row ${i}: ${error.message}`);
        }
      }), type);
    // The same, but several times as fast.
    const data = new Float32Array(values.length * size);
    values.forEach((value, i) => data.set(value ?? [], i * size));
    const { nullBitmap, nullCount } = arrow.vectorFromArray(values.map((value) => value && 0)).data[0];
    return arrow.makeVector(arrow.makeData({ type, nullBitmap, nullCount, child: arrow.makeVector(data).data[0] }));
  }

  return function rows(objects, names = Object.keys(columns)) {
    const all = [...objects];
    if (!all.every(fits.Struct)) throw new TypeError('each row is an object; an `await` may be missing');
    const table = new arrow.Table(Object.fromEntries(names.map((name) => [name, column(all, name)])));
    // An upsert makes two rows of a key that comes twice, and adds a row without a key each time.
    const keys = new Set();
    for (const value of table.getChild(key) ?? []) {
      if (value === null || value === '') throw new TypeError(`each row needs its ${key}`);
      if (keys.has(`${value}`)) throw new TypeError(`${key}: ${value} comes twice`);
      keys.add(`${value}`);
    }
    return arrow.tableToIPC(table, 'file');
  };
};
