import { address } from '../shared/addresses.ts';
import type { App } from './app.ts';

const minute = 60_000;
const farMs = 12 * 60 * minute;
const patienceMs = 5000;
const againMs = 10 * minute;

/**
 * What the cloud said of this computer's clock. Only a leap of it, or a sleep, makes that old: beside `performance.now()` it runs
 * evenly. That it is wrong is asked again now and then, for it may have been the cloud's that was.
 */
const heard = new WeakMap<App, { offset: number; aheadMs: number; at: number }>();

const offsetNow = (): number => Date.now() - performance.now();

/** Why what leaves by itself waits for a clock that is ahead, as far as that is known; else empty. */
export function clockTrouble(app: App): string {
  const { offset = 0, aheadMs = 0 } = heard.get(app) ?? {};
  if (aheadMs <= farMs || Math.abs(offsetNow() - offset) >= minute) return '';
  const days = Math.max(1, Math.round(aheadMs / (24 * 60 * minute)));
  return `This computer’s clock is ${days} day${days > 1 ? 's' : ''} ahead. What leaves by itself waits until it is right.`;
}

/**
 * Whether this computer's clock runs half a day or more ahead of the world's, as with a wrong year: what is due by it is not due
 * yet. Without a network nobody knows, and the clock counts as right.
 */
export async function isClockAhead(app: App): Promise<boolean> {
  const relay = address(app.loadConfig(), 'transportProxyUrl');
  const at = performance.now();
  const offset = offsetNow();
  let known = heard.get(app);
  const holds = known && Math.abs(offset - known.offset) < minute && (known.aheadMs <= farMs || at - known.at < againMs);
  if (relay && !holds) {
    const signal = AbortSignal.timeout(patienceMs);
    const answer = await app
      .fetch('Compare this computer’s clock (nothing sent)', relay, { method: 'HEAD', signal })
      .catch(() => undefined);
    const then = Date.parse(answer?.headers.get('date') ?? '');
    known = then ? { offset, aheadMs: Date.now() - then, at } : undefined;
    if (known) heard.set(app, known);
    else heard.delete(app);
    const text = clockTrouble(app);
    if (text) {
      app.log(`[clock] ${text}`);
      app.broadcast({ type: 'log', text, level: 'error' });
    }
  }
  return known !== undefined && known.aheadMs > farMs;
}
