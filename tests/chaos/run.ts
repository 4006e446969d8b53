// Uses the app at random while the server is killed, the disk is full or refuses every write, and the clock leaps. By hand,
// as root on Linux, with Debian's libfaketime:
//   node tools/node.js tests/chaos/run.ts --seed 7 --rounds 20 [--troubles killed,full]
// It ends with everything that the app refused, in its own words, and with the faults. Any is a reason to mend the app.
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { openStore } from '#core/server/store/open.ts';
import { buildApp } from '../../tools/build-server.ts';
import { startApp } from '../kit/app.ts';
import { makeChance } from './chance.ts';
import { revive, runChaos, type Trouble } from './chaos.ts';
import { makeDisk } from './disk.ts';
import { startOutside } from './outside.ts';

const { values } = parseArgs({
  options: { seed: { type: 'string', default: '1' }, rounds: { type: 'string', default: '12' }, troubles: { type: 'string' } },
});
const seed = Number(values.seed);
const chance = makeChance(seed);
const strikeMs = 4000;

const folder = mkdtempSync(join(tmpdir(), 'zovira-chaos-'));
const disk = makeDisk(folder, 400);
const clock = join(folder, 'clock');
writeFileSync(clock, '+0');
const faketime = '/usr/lib/x86_64-linux-gnu/faketime/libfaketimeMT.so.1';
if (!existsSync(faketime)) console.log('Without libfaketime the clock stays as it is.');
await buildApp();
const outside = await startOutside();
const environment = {
  ...outside.environment,
  ...(existsSync(faketime) && {
    LD_PRELOAD: faketime,
    FAKETIME_TIMESTAMP_FILE: clock,
    FAKETIME_CACHE_DURATION: '1',
    FAKETIME_DONT_FAKE_MONOTONIC: '1',
  }),
};

mkdirSync('out', { recursive: true });
const log = `out/chaos-${seed}.log`;
writeFileSync(log, '');
const noteLine = (line: string): void => appendFileSync(log, `${line}\n`);
const app = await startApp({ dataDir: join(disk.path, 'book'), companies: 200, environment, log: noteLine });
await outside.connect(app);

const kill = (): boolean => app.server.process.kill('SIGKILL');
const tellStart = (sentence: string): void => console.log(`   no start: ${sentence}`);
/** The server ends in the middle of the trouble and is started again and again until that is over. */
async function killedDuring(begin: () => void, end: () => void): Promise<void> {
  begin();
  await sleep(500);
  kill();
  void sleep(strikeMs).then(end);
  await revive(app, tellStart);
  await sleep(strikeMs);
}
const troubles: Trouble[] = [
  { name: 'killed', strike: () => (kill(), revive(app, tellStart)) },
  { name: 'full', strike: () => (disk.fill(), sleep(strikeMs).then(disk.free)) },
  // The system may end a server whose files can't be written any more; then it has to come back.
  { name: 'frozen', strike: () => (disk.freeze(), sleep(strikeMs).then(disk.thaw)) },
  { name: 'killed while full', strike: () => killedDuring(disk.fill, disk.free) },
  { name: 'killed while frozen', strike: () => killedDuring(disk.freeze, disk.thaw) },
  {
    name: 'clock',
    strike: () => (writeFileSync(clock, chance.pick(['+3d', '-2d', '+400d', '-400d', '+1h', '-1h', '+0'])), sleep(strikeMs)),
  },
];

const wanted = troubles.filter(({ name }) => !values.troubles || values.troubles.split(',').includes(name));
const chosen = Array.from({ length: Number(values.rounds) }, () => chance.pick(wanted));
const { faults, refusals } = await runChaos({ app, outside, seed, troubles: chosen, hands: 4, windows: 2, say: console.log });

await app.server.stop();
const store = openStore(app.dataDir);
const [{ integrity_check: integrity } = { integrity_check: '' }] = store.rawAll<{ integrity_check: string }>('PRAGMA integrity_check');
store.close();
if (integrity !== 'ok') faults.push(integrity);
await app[Symbol.asyncDispose]();
await outside[Symbol.asyncDispose]();
disk.remove();
console.log(
  [...refusals]
    .sort()
    .map(([line, times]) => `${times} x ${line}`)
    .join('\n'),
);
console.log(`${faults.length} faults; what the server said is in ${log}\n${[...new Set(faults)].join('\n')}`);
process.exit(faults.length ? 1 : 0);
