// Runs all benchmarks: the C++ executables of the release build, then the scripts beside this file.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const here = import.meta.dirname;
const tree = path.join(here, '..', 'build', 'release');
const programs = readFileSync(path.join(tree, 'benches.txt'), 'utf8').split('\n').filter(Boolean).map((file) => [file]);
for (const file of readdirSync(here).filter((name) => name.endsWith('.bench.mjs')).sort())
  programs.push([process.execPath, path.join(here, file)]);
const wanted = process.argv.slice(2);
for (const [program, ...args] of programs) {
  const name = path.basename(args.at(-1) ?? program);
  if (wanted.length && !wanted.some((part) => name.includes(part))) continue;
  console.log(`\n## ${name}`);
  const { status } = spawnSync(program, args, { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
