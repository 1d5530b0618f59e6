// Exact nearest neighbours of 1,000,000 × 128 floats, beside one pass of all cores over the same bytes in memory.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import os from 'node:os';
import path from 'node:path';
import * as arrow from 'apache-arrow';
import { comparePairs } from './pairs.mjs';

const tamber = createRequire(import.meta.url)('..');
const rows = 1_000_000, dimension = 128;

function batch(begin, count) {
  const item = new arrow.Field('item', new arrow.Float32());
  const floats = Float32Array.from({ length: count * dimension }, Math.random);
  const ids = Int32Array.from({ length: count }, (_, i) => begin + i);
  const vectors = arrow.makeData({
    type: new arrow.FixedSizeList(dimension, item),
    length: count,
    child: arrow.makeData({ type: item.type, data: floats }),
  });
  const table = new arrow.Table({ id: arrow.makeVector(ids), vector: new arrow.Vector([vectors]) });
  return Buffer.from(arrow.tableToIPC(table, 'file'));
}

// The bench of the C++ side, which knows how to read memory at full speed, says how long that took.
function passOverMemory() {
  const program = path.join(import.meta.dirname, '../build/release/src/tamber/tamber_bench');
  const { stdout } = spawnSync(program, ['--benchmark_filter=pass_over_memory', '--benchmark_format=json', '--benchmark_min_time=0.1']);
  return JSON.parse(stdout).benchmarks[0].real_time;
}

const directory = mkdtempSync(path.join(os.tmpdir(), 'tamber-bench-'));
try {
  const database = await tamber.databaseNew(directory, []);
  const step = 100_000;
  const table = await tamber.tableCreate.call(database, 'vectors', batch(0, step), 'create');
  for (let begin = step; begin < rows; begin += step) await tamber.tableAdd.call(table, batch(begin, step), 'append');

  const search = (query) => {
    const vector = Array.from({ length: dimension }, Math.random);
    return tamber.tableSearch.call(table, { _prefilter: true, _nprobes: 20, _queryVector: vector, ...query }, false);
  };
  // The mean of some in a row, as the pass over memory is measured too.
  const searches = (query) => async () => {
    const begin = performance.now();
    for (let i = 0; i < 10; ++i) await search(query);
    return (performance.now() - begin) / 10;
  };
  await comparePairs('The 10 nearest of 1,000,000 vectors of 128 floats', {
    'all rows': searches({ _select: ['id'] }),
    'all rows, vectors returned': searches({}),
    'half of the rows': searches({ _select: ['id'], _filter: 'id % 2 = 1' }),
    '1 % of the rows': searches({ _select: ['id'], _filter: 'id % 100 = 7' }),
    'all rows, 100 searches at once, each': async () => {
      const begin = performance.now();
      await Promise.all(Array.from({ length: 100 }, () => search({ _select: ['id'] })));
      return (performance.now() - begin) / 100;
    },
    'one pass over the same bytes in memory': passOverMemory,
  });
} finally {
  rmSync(directory, { recursive: true, force: true });
}
