// Contention between writers of one table, each in its own process. `npm run bench` doesn't run it:
//   node bench/writers.mjs add 40 20          40 processes add single rows for 20 s to a table on the local disk
//   node bench/writers.mjs add 10 30 s3       the same in a bucket that takes 20 ms for each request
//   node bench/writers.mjs compact 3          a compaction beside a process that deletes rows, and either alone
import { fork } from 'node:child_process';
import { createRequire } from 'node:module';
import { startBucket } from './bucket.mjs';

const tamber = createRequire(import.meta.url)('..');
const [, , what, ...args] = process.argv;
const sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
const open = async ({ uri, options }) => tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');

// In a child process: waits for a message, then repeats `work` until the time is over or the next message comes, and
// sends the parent how long each call took.
async function repeat(place, seconds, work, pause = 0) {
  const table = await open(place), times = [], failures = [];
  let going = true;
  process.send('ready');
  await new Promise((resolve) => process.once('message', resolve));
  process.once('message', () => (going = false));
  for (const end = performance.now() + seconds * 1000; going && performance.now() < end; await sleep(pause)) {
    const begin = performance.now();
    await work(table).then(() => times.push(performance.now() - begin), (error) => failures.push(error.message));
  }
  process.send({ times, failures }, () => process.exit());
}

function start(...args) {
  const child = fork(import.meta.filename, args.map((arg) => (typeof arg === 'object' ? JSON.stringify(arg) : `${arg}`)));
  const next = () => new Promise((resolve) => child.once('message', resolve));
  return { ready: next(), tell: (what) => child.send(what), result: () => next() };
}

function report(name, results, seconds) {
  const counts = results.map(({ times }) => times.length).sort((a, b) => a - b);
  const times = results.flatMap((one) => one.times).sort((a, b) => a - b);
  const failures = results.flatMap((one) => one.failures);
  console.log(
    `${name}: ${(times.length / seconds).toFixed(0)} a second, ${counts[0]} to ${counts.at(-1)} a process, median ` +
    `${times[times.length >> 1]?.toFixed(1)} ms, slowest ${times.at(-1)?.toFixed(0)} ms, ${failures.length} failed`,
    failures[0] ?? '',
  );
}

async function race(place, writers, seconds, row) {
  const children = Array.from({ length: writers }, () => start('adding', place, seconds, row.toString('base64')));
  await Promise.all(children.map(({ ready }) => ready));
  children.forEach((child) => child.tell('go'));
  report(`${writers} adding`, await Promise.all(children.map((child) => child.result())), seconds);
}

// The children don't need these modules, and start sooner without them.
const { arrow, directory, ipc, items } = what.endsWith('ing') ? {} : await import('./support.mjs');
if (what === 'adding') {
  const row = Buffer.from(args[2], 'base64');
  await repeat(JSON.parse(args[0]), Number(args[1]), (table) => tamber.tableAdd.call(table, row, 'append'));
} else if (what === 'deleting') {
  let id = 0;
  // Ids spread over all fragments.
  const next = () => (id = (id + 7919) % 600_000);
  await repeat(JSON.parse(args[0]), Number(args[1]), (table) => tamber.tableDelete.call(table, `id = ${next()}`), 4);
} else if (what === 'add') {
  const seconds = Number(args[1]), row = ipc(arrow.tableFromArrays({ id: Int32Array.of(1) }));
  const { uri, options } = args[2] ? await startBucket(20) : { uri: directory, options: [] };
  for (const writers of [1, Number(args[0])]) {
    const place = { uri: `${uri}/${writers}`, options };  // a new table each time, since large ones are slower
    await tamber.tableCreate.call(await tamber.databaseNew(place.uri, options), 't', row, 'create');
    await race(place, writers, seconds, row);
  }
  process.exit();
} else if (what === 'compact') {
  const batch = items(20_000, 128);
  const make = async (name) => {
    const place = { uri: `${directory}/${name}`, options: [] }, database = await tamber.databaseNew(place.uri, []);
    for (let i = 0; i < 30; ++i) {
      const ids = arrow.makeVector(new Int32Array(20_000).map((_, row) => i * 20_000 + row));
      const rows = ipc(new arrow.Table({ id: ids, vector: batch.getChild('vector') }));
      if (i === 0) await tamber.tableCreate.call(database, 't', rows, 'create');
      else await tamber.tableAdd.call(await tamber.databaseOpenTable.call(database, 't'), rows, 'append');
    }
    return place;
  };
  const compact = async (place) => {
    const table = await open(place), begin = performance.now();
    const { metrics } = await tamber.tableCompactFiles.call(table, {});
    const seconds = (performance.now() - begin) / 1000;
    console.log(`compaction: ${seconds.toFixed(2)} s, ${metrics.fragmentsRemoved} fragments became ${metrics.fragmentsAdded}`);
    return seconds;
  };
  for (let round = 0; round < Number(args[0] ?? 3); ++round) {
    const quiet = await make(`quiet${round}`), busy = await make(`busy${round}`);
    await compact(quiet);
    const alone = start('deleting', quiet, 5);
    await alone.ready;
    alone.tell('go');
    report('deleting alone', [await alone.result()], 5);
    const beside = start('deleting', busy, 60), begin = performance.now();
    await beside.ready;
    beside.tell('go');
    await sleep(1000);
    const from = performance.now();
    await compact(busy);
    const took = (performance.now() - from) / 1000;
    beside.tell('stop');
    const result = await beside.result(), all = (performance.now() - begin) / 1000;
    report(`deleting for ${all.toFixed(1)} s, ${took.toFixed(1)} s of it beside the compaction`, [result], all);
  }
  process.exit();
}
