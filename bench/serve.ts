import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { runServer, type RunningServer } from '../tools/run-server.ts';
import { inTurns, median, ms, type Figure } from './figure.ts';
import { requestsPerSecond } from './load.ts';
import { runMeasured } from './run-measured.ts';

/** Until the first jobs of a server are done: they are no part of an answer. */
async function untilAtRest({ address, key }: RunningServer): Promise<void> {
  const used = async (): Promise<number> =>
    Number(await (await fetch(`${address}/api/bench/clock`, { headers: { 'x-zv-key': key } })).text());
  for (let [before, now] = [0, await used()]; now - before > 200_000; [before, now] = [now, await used()]) await wait(2000);
}

/** The rounds after which both servers' code is compiled for speed. */
const warmUp = 4;

async function recordFigure(ours: RunningServer, bare: RunningServer): Promise<Figure> {
  const rounds: [number, number][] = [];
  for (let round = 0; round < warmUp + 5; round += 1) {
    const of = await requestsPerSecond(
      { address: `${ours.address}/api/entity/company/company-1`, key: ours.key },
      `${ours.address}/api/bench/clock`,
    );
    rounds.push([of, await requestsPerSecond({ address: `${bare.address}/one` }, `${bare.address}/clock`)]);
  }
  const [our, floor] = [median(rounds.slice(warmUp).map(([rate]) => rate)), median(rounds.slice(warmUp).map(([, rate]) => rate))];
  const rate = (value: number): string => `${Math.round(value).toLocaleString('en-US')}/s`;
  return {
    what: 'one record over HTTP, beside a bare answer',
    ours: rate(our),
    floor: rate(floor),
    value: our / floor,
    target: { atLeast: 0.7 },
  };
}

async function listFigure(ours: RunningServer, bare: RunningServer): Promise<Figure> {
  const read =
    (address: string, key = '') =>
    async (): Promise<void> => {
      const answer = await fetch(address, { headers: { 'x-zv-key': key } });
      let bytes = 0;
      for await (const piece of answer.body ?? []) bytes += piece.length;
      if (bytes < 1e6) throw new Error(`${address} answered only ${bytes} bytes`);
    };
  const times = await inTurns(9, read(`${ours.address}/api/entity/company`, ours.key), read(`${bare.address}/all`));
  return {
    what: 'the list of all companies, beside reading and writing out',
    ours: ms(times.ours),
    floor: ms(times.floor),
    value: times.ours / times.floor,
    target: { atMost: 1.3 },
  };
}

export async function serveFigures(dataDir: string): Promise<Figure[]> {
  const ours = await runMeasured(dataDir);
  const bare = await runServer({ dataDir, script: join(import.meta.dirname, 'bare-server.ts') });
  await untilAtRest(ours);
  const figures = [await recordFigure(ours, bare), await listFigure(ours, bare)];
  await Promise.all([ours.stop('SIGKILL'), bare.stop('SIGKILL')]);
  return figures;
}
