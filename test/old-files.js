'use strict';

// Reads data files of version 0.x from their bytes alone, so that what the addon writes is what others expect.

// A number of seven bits a byte at a place, and the place behind it.
function varint(bytes, at) {
  let value = 0n;
  for (let shift = 0n; ; shift += 7n) {
    const byte = bytes[at++];
    value |= BigInt(byte & 127) << shift;
    if (byte < 128) return [Number(BigInt.asIntN(64, value)), at];
  }
}

function varints(bytes) {
  const values = [];
  for (let at = 0, value; at < bytes.length; values.push(value)) [value, at] = varint(bytes, at);
  return values;
}

// The fields of a Protocol Buffers message: for each number a list of numbers or buffers.
function message(bytes) {
  const fields = {};
  for (let at = 0, tag, value; at < bytes.length; ) {
    [tag, at] = varint(bytes, at);
    [value, at] = varint(bytes, at);
    if ((tag & 7) === 2) value = bytes.subarray(at, (at += value));
    (fields[tag >> 3] ??= []).push(value);
  }
  return fields;
}

const numbers = {
  int8: [1, 'readInt8'],
  int16: [2, 'readInt16LE'],
  int32: [4, 'readInt32LE'],
  int64: [8, 'readBigInt64LE'],
  uint8: [1, 'readUInt8'],
  uint16: [2, 'readUInt16LE'],
  uint32: [4, 'readUInt32LE'],
  uint64: [8, 'readBigUInt64LE'],
  float: [4, 'readFloatLE'],
  double: [8, 'readDoubleLE'],
};

class OldFile {
  constructor(bytes) {
    this.bytes = bytes;
    const footer = bytes.subarray(-16);
    this.version = [footer.readInt16LE(8), footer.readInt16LE(10), footer.toString('latin1', 12)];
    const metadata = this.#messageAt(footer.readBigUInt64LE(0));
    this.offsets = varints(metadata[2][0]);
    this.fields = this.#fields(this.#messageAt(metadata[1][0])[1]);
    const ids = this.fields.map((field) => field.id);
    this.table = { position: metadata[3][0], first: Math.min(...ids), batches: this.offsets.length - 1 };
    if (metadata[5]) {
      const statistics = message(metadata[5][0]);
      this.statistics = { fields: this.#fields(statistics[1]), table: { position: statistics[3][0], first: 0, batches: 1 } };
    }
  }

  #messageAt(position) {
    const at = Number(position);
    return message(this.bytes.subarray(at + 4, at + 4 + this.bytes.readUInt32LE(at)));
  }

  #fields(messages) {
    return messages.map(message).map((field) => ({
      id: field[3]?.[0] ?? 0,
      parent: field[4]?.[0] ?? 0,
      name: String(field[2][0]),
      type: String(field[5][0]),
      nullable: Boolean(field[6]?.[0]),
      dictionary: field[8] && message(field[8][0]),
    }));
  }

  #page(table, id, batch) {
    const at = table.position + 16 * ((id - table.first) * table.batches + batch);
    return [0, 8].map((offset) => Number(this.bytes.readBigInt64LE(at + offset)));
  }

  #values(type, position, length, nullable) {
    const rows = (read) => Array.from({ length }, (_, i) => read(i));
    if (type === 'string') {
      const place = (i) => Number(this.bytes.readBigInt64LE(position + 8 * i));
      return rows((i) => this.bytes.toString('utf8', place(i), place(i + 1)) || (nullable ? null : ''));
    }
    if (type === 'bool') return rows((i) => Boolean((this.bytes[position + (i >> 3)] >> (i & 7)) & 1));
    const [, item, size] = /^fixed_size_list:(\w+):(\d+)$/.exec(type) ?? [];
    if (item) {
      const items = this.#values(item, position, length * size);
      return rows((i) => items.slice(i * size, (i + 1) * size));
    }
    const [width, read] = numbers[type];
    return rows((i) => Number(this.bytes[read](position + width * i)));
  }

  // The values of a field in one batch.
  column(name, batch, { fields, table } = this) {
    return this.#read(fields.find((field) => field.name === name), batch, { fields, table });
  }

  #read(field, batch, of) {
    const children = of.fields.filter((child) => child.parent === field.id && child !== field);
    if (field.type === 'struct') {
      const members = children.map((child) => this.#read(child, batch, of));
      return members[0].map((_, i) => Object.fromEntries(children.map((child, k) => [child.name, members[k][i]])));
    }
    const [position, length] = this.#page(of.table, field.id, batch);
    if (field.type.startsWith('list')) {
      const ends = this.#values('int32', position, length);
      const items = this.#read(children[0], batch, of);
      return ends.slice(1).map((end, i) => items.slice(ends[i], end));
    }
    const [, value, key] = /^dict:(\w+):(\w+):/.exec(field.type) ?? [];
    if (!value) return this.#values(field.type, position, length, field.nullable);
    const entries = this.#values(value, field.dictionary[1][0], field.dictionary[2][0], true);
    return this.#values(key, position, length).map((key) => entries[key]);
  }
}

module.exports = { OldFile };
