import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { FeedEvent } from '../../shared/feeds.ts';
import type { FeedReader } from '../door.ts';
import { type Block, blocksOf, type Line, lineOf, textIn, textOfBytes, valueIn } from '../ics/lines.ts';
import { _icsToIso } from './dates.ts';

const freshMs = 300_000;
/** For so long nobody waits again for a calendar that did not answer. */
const failedMs = 60_000;
const patienceMs = 9000;
const mostBytes = 50_000_000;

const isDate = ({ params, value }: Line): boolean => params['VALUE'] === 'DATE' || /^\d{8}$/.test(value.trim());
const isoOf = (line: Line | undefined): string => (line ? _icsToIso(line.value, isDate(line), line.params) : '');

function eventIn(block: Block): FeedEvent[] {
  const first = block.kind === 'VEVENT' ? lineOf(block, 'DTSTART') : undefined;
  const start = isoOf(first);
  if (!first || !start) return [];
  const when = { start, end: isoOf(lineOf(block, 'DTEND')), allDay: isDate(first) };
  const words = { title: textIn(block, 'SUMMARY'), location: textIn(block, 'LOCATION'), description: textIn(block, 'DESCRIPTION') };
  return [{ ...when, ...words, uid: valueIn(block, 'UID'), url: valueIn(block, 'URL') }];
}

/** Each event that has a start, once. */
export async function _icsParse(text: string): Promise<FeedEvent[]> {
  const events: FeedEvent[] = [];
  await eachInSteps(blocksOf(text), (block) => events.push(...eventIn(block)));
  return events;
}

async function download(app: Pick<App, 'fetch'>, url: string): Promise<string> {
  const address = URL.parse(url.replace(/^webcal:/i, 'https:'));
  if (!address || !/^https?:$/.test(address.protocol) || address.username) throw new Error('That is not the web address of a calendar.');
  const answer = await app.fetch('Reading a calendar that you subscribed to', address, {
    headers: { 'User-Agent': 'zovira-calendar/1.0', Accept: 'text/calendar,*/*' },
    signal: AbortSignal.timeout(patienceMs),
  });
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  const body = await bodyUpTo(answer, mostBytes);
  if (body.length >= mostBytes) throw new Error('That calendar is too large to read.');
  const text = textOfBytes(body);
  if (!/BEGIN:V(CALENDAR|EVENT)/.test(text)) throw new Error('Not an iCalendar feed');
  return text;
}

interface Read {
  at: number;
  url: string;
  text: string;
  events: FeedEvent[];
}

export function makeFeedReader(app: Pick<App, 'fetch' | 'now'>): FeedReader {
  const kept = new Map<string, Read>();
  const failures = new Map<string, { at: number; error: unknown }>();
  /** Whoever asks meanwhile waits for the same answer. */
  const underWay = new Map<string, Promise<Read>>();

  function read(feed: { id: string; url: string }, force = false): Promise<Read> {
    const key = `${feed.id} ${feed.url}`;
    const reading = underWay.get(key) ?? readAnew(feed, force).finally(() => underWay.delete(key));
    underWay.set(key, reading);
    return reading;
  }

  async function readAnew({ id, url }: { id: string; url: string }, force: boolean): Promise<Read> {
    const [at, earlier, failure] = [app.now(), kept.get(id), failures.get(url)];
    if (!force && earlier?.url === url && at - earlier.at < freshMs) return earlier;
    if (!force && failure && at - failure.at < failedMs) throw failure.error;
    failures.delete(url);
    try {
      const text = await download(app, url);
      const fresh = { at, url, text, events: await _icsParse(text) };
      kept.set(id, fresh);
      return fresh;
    } catch (error) {
      failures.set(url, { at: app.now(), error });
      throw error;
    }
  }
  return {
    _calFetchFeed: async (feed, force) => (await read(feed, force)).events,
    textOf: async (feed) => (await read(feed)).text,
    lastTextOf({ id, url }) {
      const last = kept.get(id);
      return last?.url === url ? last.text : '';
    },
    lastHeld: new Map(),
  };
}
