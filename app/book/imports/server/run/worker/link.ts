import type { RunCounts } from '../../../shared/run.ts';
import type { Host, HostAnswer, HostCall } from '../host.ts';

const waiting = new Map<number, { done(answer: unknown): void; failed(error: Error): void }>();
let calls = 0;

process.on('message', (said: HostAnswer) => {
  const call = waiting.get(said.id);
  waiting.delete(said.id);
  if ('error' in said) call?.failed(new Error(said.error));
  else call?.done(said.answer);
});
// The worker never outlives its server.
process.on('disconnect', () => process.exit());

function asked<Name extends keyof Host>(name: Name): Host[Name] {
  const ask = (...given: unknown[]): Promise<unknown> =>
    new Promise((done, failed) => {
      const id = (calls += 1);
      waiting.set(id, { done, failed });
      process.send?.({ id, name, given } satisfies HostCall);
    });
  return ask as unknown as Host[Name];
}

/** The server that started this worker. */
export const host: Host = {
  readPage: asked('readPage'),
  fillCompany: asked('fillCompany'),
  settleMails: asked('settleMails'),
  notOfWork: asked('notOfWork'),
  sendDue: asked('sendDue'),
};

const counts: RunCounts = { domains: 0, emails: 0, errors: 0 };

/** Adds to what the panel counts. */
export function count(what: keyof RunCounts, by = 1): void {
  counts[what] += by;
  process.send?.(counts);
}

/** Adds a line to the log; one that begins with "STATUS:" moves the bar of an import. */
export function say(text: string, level?: 'ok' | 'error' | 'warning'): void {
  console.log(level ? `[${level}] ${text}` : text);
}
