import { setTimeout as sleep } from 'node:timers/promises';
import type { RunningApp } from '../kit/app.ts';
import { actsOf, type Hand } from './acts.ts';
import { makeChance } from './chance.ts';
import { makePromises } from './promises.ts';
import type { Outside } from './outside.ts';
import { pokesOf } from './windows.ts';

export interface Trouble {
  name: string;
  /** Brings the trouble and takes it away again. */
  strike(): Promise<unknown>;
}
export interface Plan {
  app: RunningApp;
  outside: Outside;
  seed: number;
  /** One after another, while the app is used. */
  troubles: Trouble[];
  /** How many use the app through its routes, and how many through windows. */
  hands: number;
  windows: number;
  say?(line: string): void;
}
export interface Outcome {
  /** What must not happen: something lost, a fault told in no words for people, a server that stays away. */
  faults: string[];
  /** What the app refused, and how often. */
  refusals: Map<string, number>;
}

const jargon = /SQLITE|\bE[A-Z]{4,}\b|errno|\n\s+at |database|disk I\/O|\w+Error\b|Failed to fetch|undefined|\[object/;
const calmMs = 1500;

/** Starts the server until it stays, as whoever watches it does. Each failed start is told. */
export async function revive(app: RunningApp, refused: (sentence: string) => void = () => {}): Promise<void> {
  for (;;) {
    try {
      return await app.restart();
    } catch (error) {
      refused((error as Error).message);
      await sleep(500);
    }
  }
}

/** Uses the app at random through every trouble, and holds it to all that it acknowledged. */
export async function runChaos({ app, outside, seed, troubles, hands, windows, say = () => {} }: Plan): Promise<Outcome> {
  const promises = makePromises();
  const refusals: Outcome['refusals'] = new Map();
  const faults: string[] = [];
  let now = '';
  const refused = (where: string, sentence: string): void => {
    const line = `${now} | ${where} | ${sentence.replace(/[\da-f]{6,}|\d+/g, '#')}`;
    refusals.set(line, (refusals.get(line) ?? 0) + 1);
    if (jargon.test(sentence)) faults.push(line);
  };
  const makeHand = (at: number): Hand => ({ app, outside, name: `hand${at}`, chance: makeChance(seed * 100 + at), promises, refused });
  const users = await Promise.all([
    ...Array.from({ length: hands }, async (_, at) => actsOf(makeHand(at))),
    ...Array.from({ length: windows }, (_, at) => pokesOf(makeHand(hands + at))),
  ]);
  const choices = users.map((_, at) => makeChance(seed * 100 + 50 + at));
  const counts = users.map(() => 0);

  /** The system may end a server a while after it could not write. */
  const reviveIfEnded = async (): Promise<void> => {
    const { exitCode, signalCode } = app.server.process;
    if (!(signalCode ?? exitCode)) return;
    say(`the server ended: ${signalCode ?? exitCode}`);
    await revive(app);
  };

  for (const [round, trouble] of troubles.entries()) {
    let isOver = false;
    const use = async (acts: (typeof users)[number], at: number): Promise<void> => {
      while (!isOver)
        await choices[at]
          ?.pick(acts)((counts[at]! += 1))
          .catch((error: Error) => faults.push(`${now}: ${error.stack}`));
    };
    now = 'calm';
    const working = users.map(use);
    await sleep(calmMs);
    now = trouble.name;
    await trouble.strike();
    now = `after ${trouble.name}`;
    await reviveIfEnded();
    await sleep(calmMs);
    isOver = true;
    await Promise.all(working);
    const broken = await promises.broken();
    faults.push(...broken.map((line) => `${now}: ${line}`));
    say(`${round + 1}. ${trouble.name}: ${promises.count()} promises, ${broken.length} broken`);
  }
  await reviveIfEnded();
  faults.push(...(await outside.missing(app)));
  return { faults, refusals };
}
