// Runs all tests: the C++ executables of the check build, several at a time, then the JavaScript tests against the
// release addon, then each benchmark briefly. Prints failures in full and ends with one line, "N passed, N failed".
import { spawn } from 'node:child_process';
import { readFileSync, readdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import path from 'node:path';

const root = path.join(import.meta.dirname, '..');
const tree = path.join(root, 'build', 'check');
const limit = 20 * 60_000;  // a test that hangs is one that failed
let passed = 0;
let failed = 0;

function run(command, args, options = {}) {
  return new Promise((resolve) => {
    const child = spawn(command, args, { cwd: root, stdio: ['ignore', 'pipe', 'pipe'], ...options });
    let output = '';
    child.stdout.on('data', (data) => (output += data));
    child.stderr.on('data', (data) => (output += data));
    child.on('error', (error) => resolve({ code: 1, output: `${error}` }));
    child.on('close', (code, signal) => resolve({ code: code ?? `signal ${signal}`, output }));
  });
}

async function runUnitTests(name) {
  const { code, output } = await run(name, ['--gtest_color=no'], { timeout: limit });
  const ok = Number([...output.matchAll(/^\[  PASSED  \] (\d+) test/gm)].at(-1)?.[1] ?? 0);  // children print too
  const bad = Number(/^\s*(\d+) FAILED TESTS?$/m.exec(output)?.[1] ?? 0);
  passed += ok;
  // A crash ends the run before it can count.
  failed += code === 0 ? 0 : Math.max(bad, 1);
  const title = path.basename(name);
  if (code === 0) console.log(`${title}: ${ok} passed`);
  else console.log(`${title}: FAILED (${code})\n${output.replace(/^\[( RUN|       OK).*\n/gm, '')}`);
}

async function runScripts() {
  const files = readdirSync(path.join(root, 'test')).filter((file) => file.endsWith('.test.js'));
  if (files.length === 0) return;
  const options = ['--test', '--test-reporter=tap', `--test-timeout=${limit}`];
  const { code, output } = await run(process.execPath, [...options, ...files.map((file) => path.join('test', file))]);
  const count = (what) => Number(new RegExp(`^# ${what} (\\d+)`, 'm').exec(output)?.[1] ?? 0);
  passed += count('pass');
  failed += code === 0 ? 0 : Math.max(count('fail') + count('cancelled'), 1);
  if (code === 0) console.log(`JavaScript: ${count('pass')} passed`);
  else console.log(`JavaScript: FAILED\n${output}`);
}

// Each for a moment, so that nobody finds them broken on the day they are needed.
async function runBenchmarks() {
  const env = { ...process.env, BENCH_BRIEF: '1' };
  const { code, output } = await run(process.execPath, [path.join('bench', 'run.mjs')], { env, timeout: limit });
  const count = output.match(/^## /gm)?.length ?? 0;
  passed += code === 0 ? count : 0;
  failed += code === 0 ? 0 : 1;
  console.log(code === 0 ? `Benchmarks: ${count} run` : `Benchmarks: FAILED\n${output}`);
}

const waiting = readFileSync(path.join(tree, 'tests.txt'), 'utf8').split('\n').filter(Boolean);
await Promise.all(
  Array.from({ length: Math.min(4, availableParallelism()) }, async () => {
    while (waiting.length) await runUnitTests(waiting.shift());
  }),
);
await runScripts();
await runBenchmarks();
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed || !passed ? 1 : 0);
