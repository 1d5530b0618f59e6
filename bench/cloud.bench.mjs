// Round trips to a bucket that takes 50 ms for each request: the baseline is a single request.
import { Worker, isMainThread, parentPort } from 'node:worker_threads';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { comparePairs } from './pairs.mjs';
import { ipc, items, scaled, tamber } from './support.mjs';

const require = createRequire(import.meta.url);

// The server runs in a worker thread, so that it doesn't wait for the code that is measured.
if (!isMainThread) {
  const { startS3 } = require('../test/servers.js');
  const { proxy, options } = await startS3({ after: () => {} });
  parentPort.postMessage({ url: proxy.url, options });
  parentPort.on('message', ({ delay }) => {
    proxy.delay = delay;
    parentPort.postMessage({ most: proxy.most, count: proxy.seen.splice(0).length });
    proxy.most = 0;
  });
} else {
  const server = new Worker(fileURLToPath(import.meta.url));
  const next = () => new Promise((resolve) => server.once('message', resolve));
  const { url, options } = await next();
  const tell = (delay) => (server.postMessage({ delay }), next());

  const connect = () => tamber.databaseNew('s3://bucket/bench', options);
  const rows = Math.max(scaled(131_072), 256);  // 64 MiB of vectors; an index needs 256 rows
  const database = await connect();
  const bytes = ipc(items(rows, 128));
  const table = await tamber.tableCreate.call(database, 'items', bytes, 'create');
  const indexed = await tamber.tableCreate.call(database, 'indexed', bytes, 'create');
  await tamber.tableCreateVectorIndex.call(indexed, { num_sub_vectors: 16, max_iters: 5 });
  const one = ipc(items(1, 128));
  const request = async () => (await fetch(`${url}/bucket/?list-type=2&prefix=nothing`)).text();
  const listing = await (await fetch(`${url}/bucket/?list-type=2`)).text();
  const file = /<Key>([^<]*\/data\/[^<]*)<\/Key>/.exec(listing)[1];
  const part = async (i) => {
    const range = { range: `bytes=${i << 20}-${((i + 1) << 20) - 1}` };
    return (await fetch(`${url}/bucket/${file}`, { headers: range })).arrayBuffer();
  };
  const search = (table, query) => tamber.tableSearch.call(table, { _prefilter: true, _nprobes: 20, ...query }, false);
  const vector = Array.from({ length: 128 }, () => 0.5);
  const searchIndexed = () =>
    search(indexed, { _queryVector: Array.from({ length: 128 }, Math.random), _select: ['id'] });
  for (let i = 0; i < 30; ++i) await searchIndexed();  // as in a program that has run for a while

  await tell(50);
  await comparePairs('A store that answers after 50 ms', {
    'open a table and read a row': async () =>
      search(await tamber.databaseOpenTable.call(await connect(), 'items'), { _limit: 1, _select: ['id'] }),
    'add a row': () => tamber.tableAdd.call(table, one, 'append'),
    'then the 10 nearest in 64 MiB of vectors': () => search(table, { _queryVector: vector, _select: ['id'] }),
    'find them by an index, after 30 searches': searchIndexed,
    'fetch those 64 MiB in 64 requests at once': () => Promise.all(Array.from({ length: 64 }, (_, i) => part(i))),
    'one request': request,
  });

  await tell(50);
  const began = performance.now();
  await Promise.all(Array.from({ length: 512 }, () => search(table, { _limit: 1, _select: ['id'] })));
  const seconds = (performance.now() - began) / 1000;
  const { most, count } = await tell(0);
  console.log(`512 reads of a row at once: ${count} requests, up to ${most} at the same time, in ${seconds.toFixed(1)} s`);
  process.exit(0);
}
