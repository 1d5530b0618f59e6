// Runs all benchmarks: the C++ programs of build/bench, then *.bench.mjs beside this file. Arguments select those whose
// name contains one of them. With BENCH_BRIEF=1 each runs for a moment, to show that it works.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const here = import.meta.dirname;
const tree = path.join(here, '..', 'build', 'bench');
const time = `--benchmark_min_time=${process.env.BENCH_BRIEF === '1' ? 0.001 : 0.2}`;
const programs = readFileSync(path.join(tree, 'benches.txt'), 'utf8').split('\n').filter(Boolean).map((file) => [file, time]);
for (const file of readdirSync(here).filter((name) => name.endsWith('.bench.mjs')).sort())
  programs.push([process.execPath, path.join(here, file)]);
const selected = process.argv.slice(2);
for (const [program, ...args] of programs) {
  const name = path.basename(program === process.execPath ? args[0] : program);
  if (selected.length && !selected.some((part) => name.includes(part))) continue;
  console.log(`\n## ${name}`);
  const { status, signal } = spawnSync(program, args, { stdio: 'inherit' });
  if (status === 0) continue;
  console.log(`FAILED: ${signal ?? `exit code ${status}`}`);
  process.exitCode = 1;
}
