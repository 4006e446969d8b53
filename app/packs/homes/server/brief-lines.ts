import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _dealRecordLines } from '#day/briefs/server/door.ts';
import type { Question } from '#packs/showings/shared/showing-day.ts';
import type { Showing } from '../shared/home-records.ts';
import { listings } from './door.ts';

const mostShowings = 12;
type Said = Showing & { questions?: Question[] };

/** What buyers said of a listing, a line for each showing with an answer. */
async function showingLines({ store }: App, listingId: string): Promise<string[]> {
  const all: Said[] = (await store.find('showing', { listingId })).filter(({ role }) => role !== 'agent');
  if (!all.length) return [];
  // Whoever rated a home has seen it.
  const held = all.filter(({ status }) => /shown|rated/i.test(text(status)));
  const told = all.flatMap(({ answers = {}, questions, feedback, buyer, showingDate }) => {
    const words = Object.entries(answers).map(([key, value]) => {
      const asked = questions?.find((one) => one.key === key);
      return `${asked?.label || labelOf(key)}: ${asked?.options?.find(({ v }) => v === value)?.l ?? text(value)}`;
    });
    const note = text(feedback).slice(0, 240);
    const said = [words.join(', '), note && `“${note}”`].filter(Boolean).join(' · ');
    return said ? [`  ${text(buyer) || 'A buyer'}${phrase(' on ', text(showingDate).slice(0, 10))}: ${said}`] : [];
  });
  return [`SHOWINGS: ${all.length} booked, ${held.length} held.`, ...told.slice(0, mostShowings)];
}

/** The home that a record is on, and how its showings went. */
export async function briefLines(type: string, record: AnyRecord, app: App): Promise<string[]> {
  const home = firstText(record, 'propertyRef').replace(/^property:/, '');
  const property = home && app.store.get(tableName('property'), home);
  const isListing = app.use(listings).isOffered(type);
  return [..._dealRecordLines(property, 'THE HOME IT IS ON'), ...(isListing ? await showingLines(app, record.id) : [])];
}
