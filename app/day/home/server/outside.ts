import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { readFeed } from '#core/server/feeds.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { currentWeather, feedItems, type Weather } from '../shared/cards.ts';
import { recentReads, type Recent } from './door.ts';

const freshMs = 15 * 60_000;
const retryMs = 60_000;

/** Every window draws its cards again and again; an address is asked once in a quarter of an hour. */
export function makeRecentReads({ now }: App): Recent {
  const reads = new Map<string, { at: number; value: Promise<unknown> }>();
  return <Value>(url: string, read: () => Promise<Value>) => {
    for (const [key, { at }] of reads) if (Math.abs(now() - at) >= freshMs) reads.delete(key);
    const known = reads.get(url);
    if (known) return known.value as Promise<Value>;
    const fresh = { at: now(), value: read() };
    reads.set(url, fresh);
    // What failed is tried again soon, and not for every redraw.
    fresh.value.catch(() => (fresh.at = now() - freshMs + retryMs));
    return fresh.value;
  };
}

async function readWeather(app: App, url: string): Promise<Weather> {
  const reply = await app.fetch('The weather card of the dashboard', url, { signal: AbortSignal.timeout(10_000) });
  if (!reply.ok) throw new Error(`The weather service answered with HTTP ${reply.status}.`);
  const { current_condition = [], nearest_area = [] } = (await reply.json()) as Weather;
  return { current_condition, nearest_area };
}

export const answerOutside: Answered[] = [
  answer(currentWeather, {}, (_, app) => {
    const url = `${address(app.loadConfig(), 'weatherUrl')}/?format=j1`;
    return app
      .use(recentReads)(url, () => readWeather(app, url))
      .then(
        (weather) => ({ ok: true, weather }) as const,
        (error) => refuse(502, reasonOf(error)),
      );
  }),
  answer(feedItems, { url: z.string().trim().min(1) }, ({ url }, app) =>
    app
      .use(recentReads)(`feed ${url}`, async () => (await readFeed(app, 'A feed card of the dashboard', url)).slice(0, 6))
      .then(
        (items) => ({ ok: true, items }) as const,
        (error) => refuse(502, reasonOf(error)),
      ),
  ),
];
