import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { serverFlags } from '#core/shared/server-flags.ts';

/** Lets go of half a gigabyte, as after heavy work, and tells what the process holds after some minutes of rest. */
const work = `
import { setTimeout as pause } from 'node:timers/promises';
import { makeGiveBack } from ${JSON.stringify(join(import.meta.dirname, 'give-back.ts'))};
const held = () => Math.round(process.memoryUsage.rss() / 1024 ** 2);
let kept = Array.from({ length: 2_000_000 }, (_, at) => ({ at, name: 'Company ' + at, parts: [at] }));
const most = held();
const rest = makeGiveBack({ fair: 100 * 1024 ** 2, load: () => 0 });
kept = kept.length;
for (let tries = 0; tries < 60 && held() > most / 2; tries += 1) {
  for (let call = 0; call < 24; call += 1) rest();
  await pause(500);
}
console.log(JSON.stringify([most, held()]));
`;

test('after heavy work, the memory that it took goes back to the computer while the app rests', () => {
  const said = execFileSync(process.execPath, [...serverFlags, '--input-type=module', '--eval', work], { encoding: 'utf8' });
  const [most = 0, left = 0] = JSON.parse(said) as number[];
  expect(most).toBeGreaterThan(250);
  expect(left).toBeLessThan(most / 2);
});
