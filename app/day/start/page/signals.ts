/** The state of the account in a few counts, which go with each question to a model. */
import { ask } from '#core/page/ask.ts';
import { lineOf, type Signals, startSignals } from '../shared/signals.ts';

const everyMs = 120_000;
export const _ZV_SIG_TTL = 45_000;
export const _ZV_SIG: { data?: Signals; at: number; loading?: Promise<Signals> | undefined } = { at: 0 };

/** A failed read leaves the summary before it. */
async function read(): Promise<Signals> {
  const answer = await ask(startSignals, {});
  _ZV_SIG.loading = undefined;
  if (!answer.ok) return _ZV_SIG.data ?? { need: [], now: [], did: [] };
  Object.assign(_ZV_SIG, { data: answer, at: Date.now() });
  return answer;
}

/** The summary: the one that was read a moment ago, else a new one that all who ask share. */
export async function _zvSignals(force = false): Promise<Signals> {
  if (!force && _ZV_SIG.data && Date.now() - _ZV_SIG.at < _ZV_SIG_TTL) return _ZV_SIG.data;
  return (_ZV_SIG.loading ??= read());
}

/** Never waits: it is empty until the summary was read once. */
export function _zvSignalsLine(): string {
  if (_ZV_SIG.data) return lineOf(_ZV_SIG.data);
  void _zvSignals();
  return '';
}

let timer: ReturnType<typeof setInterval> | undefined;

/** Reads the summary now, and every two minutes from then on. */
export function _zvSignalsInit(): void {
  void _zvSignals(true);
  timer ??= setInterval(() => void _zvSignals(true), everyMs);
}
