// What the JavaScript benchmarks share: the addon, a folder for tables, and generated rows.
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import * as arrow from 'apache-arrow';

export { arrow };
export const tamber = createRequire(import.meta.url)('..');
// With BENCH_BRIEF=1 a benchmark only shows that it works: a thousandth of the rows, one round.
export const brief = process.env.BENCH_BRIEF === '1';
const scale = brief ? 0.001 : Number(process.env.BENCH_SCALE ?? 1);
export const scaled = (count) => Math.ceil(count * scale);

export const ipc = (table) => {
  const { buffer, byteOffset, byteLength } = arrow.tableToIPC(table, 'file');
  return Buffer.from(buffer, byteOffset, byteLength);
};

// In the build folder, since /tmp may be a tmpfs.
export const directory = mkdtempSync(path.join(import.meta.dirname, '..', 'build', 'bench-'));
process.on('exit', () => rmSync(directory, { recursive: true, force: true }));

// Rows of an id, a short text and a vector, without nulls. Pseudorandom with a fixed seed.
export function items(rows, dimension) {
  let state = 1;
  const random = () => {  // xorshift
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 2 ** 32;
  };
  const vectors = new Float32Array(rows * dimension);
  for (let i = 0; i < vectors.length; ++i) vectors[i] = random();
  const offsets = new Int32Array(rows + 1);
  const texts = Buffer.alloc(rows * 16);
  for (let i = 0; i < rows; ++i) offsets[i + 1] = offsets[i] + texts.write(`item ${Math.floor(random() * 1e9)}`, offsets[i]);
  const float = new arrow.Float32();
  const column = (data) => arrow.makeVector(arrow.makeData(data));
  return new arrow.Table({
    id: column({ type: new arrow.Int32(), length: rows, data: new Int32Array(rows).map((_, i) => i) }),
    name: column({ type: new arrow.Utf8(), length: rows, valueOffsets: offsets, data: texts.subarray(0, offsets[rows]) }),
    vector: column({
      type: new arrow.FixedSizeList(dimension, new arrow.Field('item', float, true)),
      length: rows,
      child: arrow.makeData({ type: float, length: vectors.length, data: vectors }),
    }),
  });
}
