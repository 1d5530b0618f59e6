// Measures pairs: ours beside a limit of the machine or a peer, in turns, so that both meet the same weather.

import { brief } from './support.mjs';

const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

// Runs each of `ways` ({name: async () => …}) `rounds` times in turns after one warm-up, and prints the median times and
// their ratio to the last, which is the measure. A way that returns a number has measured its time itself.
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
  const measure = median(times[names.at(-1)]);
  console.log(title);
  for (const name of names) {
    const time = median(times[name]);
    console.log(`  ${name.padEnd(44)} ${time.toFixed(1).padStart(9)} ms   × ${(time / measure).toFixed(2)}`);
  }
  return Object.fromEntries(names.map((name) => [name, median(times[name])]));
}
