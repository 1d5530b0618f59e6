// Runs all benchmarks: the C++ executables of build/bench, then the scripts beside this file. Words choose those
// whose names contain one. With BENCH_BRIEF=1 each runs for a moment, to show that it works.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const here = import.meta.dirname;
const tree = path.join(here, '..', 'build', 'bench');
const brief = process.env.BENCH_BRIEF === '1' ? ['--benchmark_min_time=0.001'] : [];
const programs = readFileSync(path.join(tree, 'benches.txt'), 'utf8').split('\n').filter(Boolean).map((file) => [file, ...brief]);
for (const file of readdirSync(here).filter((name) => name.endsWith('.bench.mjs')).sort())
  programs.push([process.execPath, path.join(here, file)]);
const wanted = process.argv.slice(2);
for (const [program, ...args] of programs) {
  const name = path.basename(program === process.execPath ? args[0] : program);
  if (wanted.length && !wanted.some((part) => name.includes(part))) continue;
  console.log(`\n## ${name}`);
  const { status } = spawnSync(program, args, { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
