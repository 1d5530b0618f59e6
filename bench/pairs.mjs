// Measures our time beside a baseline: a peer, or a limit of the machine such as a plain copy. They run in turns, so
// that other load on the machine slows them alike.
import { brief } from './support.mjs';

const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

// Runs each of `ways` ({name: async () => …}) `rounds` times in turns after one warm-up. Prints the median times and
// their ratio to the last one, the baseline. A function that returns a number has measured its milliseconds itself.
export async function comparePairs(title, ways, { rounds = 7 } = {}) {
  const names = Object.keys(ways);
  const times = Object.fromEntries(names.map((name) => [name, []]));
  for (let round = brief ? rounds - 1 : -1; round < rounds; ++round) {
    for (const name of names) {
      const begin = performance.now();
      const measured = await ways[name]();
      if (round >= 0) times[name].push(typeof measured === 'number' ? measured : performance.now() - begin);
    }
  }
  const baseline = median(times[names.at(-1)]);
  console.log(title);
  for (const name of names) {
    const time = median(times[name]);
    console.log(`  ${name.padEnd(44)} ${time.toFixed(2).padStart(9)} ms   × ${(time / baseline).toFixed(2)}`);
  }
  return Object.fromEntries(names.map((name) => [name, median(times[name])]));
}
