// Compares two builds: `node bench/compare.mjs OLD NEW [options] [NAME…]`, where OLD and NEW are checkouts with built
// `release` and `bench` trees. Runs each benchmark of either in alternating pairs and prints the median times and the
// median ratio. NAMEs select benchmarks as in run.mjs.
//   --rounds=5      so many pairs
//   --filter=REGEX  only these benchmarks of the C++ programs
//   --time=0.2      at least so many seconds for each of them
//   --scale=0.2     this share of the rows in the JavaScript benchmarks
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { parseArgs } from 'node:util';

const { values: options, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    rounds: { type: 'string', default: '5' },
    filter: { type: 'string', default: '.' },
    time: { type: 'string', default: '0.2' },
    scale: { type: 'string', default: '0.2' },
  },
});
const [old, fresh, ...selected] = positionals;
const milliseconds = { ns: 1e-6, us: 1e-3, 'µs': 1e-3, ms: 1, s: 1000 };

// Maps the name of each measurement to its time.
function run(checkout, program) {
  const script = program.endsWith('.mjs');
  const args = script ? [program] : [`--benchmark_filter=${options.filter}`, '--benchmark_format=json', `--benchmark_min_time=${options.time}`];
  const { status, stdout, stderr } = spawnSync(script ? process.execPath : `./${program}`, args,
    { cwd: checkout, env: { ...process.env, BENCH_SCALE: options.scale }, maxBuffer: 1 << 30 });
  if (status !== 0) throw new Error(`${checkout}/${program} failed: ${stderr}`);
  if (!script)
    return new Map(JSON.parse(stdout).benchmarks.filter(({ error_occurred }) => !error_occurred).map((one) =>
      [one.name, (one.name.includes('real_time') ? one.real_time : one.cpu_time) * milliseconds[one.time_unit]]));
  const times = new Map();
  let title = '';
  for (const line of stdout.toString().split('\n')) {
    const found = /^ {2}(.+?) +([\d.]+) (µs|ms)\b/.exec(line);
    if (found) times.set(`${title}: ${found[1]}`, Number(found[2]) * milliseconds[found[3]]);
    else title = line;
  }
  return times;
}

const median = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];
const programs = readFileSync(path.join(fresh, 'build/bench/benches.txt'), 'utf8').split('\n').filter(Boolean)
  .map((file) => file.slice(file.indexOf('build/bench/')));
programs.push(...readdirSync(path.join(fresh, 'bench')).filter((name) => name.endsWith('.bench.mjs')).map((name) => `bench/${name}`));
for (const program of programs) {
  if (selected.length && !selected.some((name) => path.basename(program).includes(name))) continue;
  if (!existsSync(path.join(old, program))) {
    console.log(`\n## ${path.basename(program)}: only in ${fresh}`);
    continue;
  }
  const pairs = new Map();
  for (let round = 0; round < Number(options.rounds); ++round) {
    // Who comes second may find a warmer machine.
    const results = round % 2 ? [run(old, program), run(fresh, program)] : [run(fresh, program), run(old, program)].reverse();
    for (const [name, time] of results[0]) {
      if (!results[1].has(name)) continue;
      if (!pairs.has(name)) pairs.set(name, []);
      pairs.get(name).push([time, results[1].get(name)]);
    }
  }
  console.log(`\n## ${path.basename(program)}`);
  for (const [name, times] of pairs) {
    const ratio = median(times.map(([before, after]) => after / before));
    console.log(`${ratio > 1.05 ? '!' : ' '} ${name.padEnd(90)} ${median(times.map(([before]) => before)).toFixed(3).padStart(10)} ms ` +
      `${median(times.map(([, after]) => after)).toFixed(3).padStart(10)} ms   × ${ratio.toFixed(2)}`);
  }
}
