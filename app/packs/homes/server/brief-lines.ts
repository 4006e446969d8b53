import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _dealRecordLines } from '#day/briefs/server/door.ts';

const mostShowings = 12;

/** What buyers said of a listing, a line for each showing with an answer. */
async function showingLines({ store }: App, listingId: string): Promise<string[]> {
  const all = await store.find(tableName('showing'), { listingId });
  if (!all.length) return [];
  const held = all.filter((one) => /shown/i.test(`${firstText(one, 'hostedStatus')} ${firstText(one, 'status')}`));
  const told = all.flatMap((one) => {
    const answers = Object.entries(Object(one['answers']) as object).map(([key, value]) => `${labelOf(key)}: ${text(value)}`);
    const feedback = firstText(one, 'feedback').slice(0, 240);
    const said = [answers.join(', '), feedback && `“${feedback}”`].filter(Boolean).join(' · ');
    const date = firstText(one, 'date', 'showingDate').slice(0, 10);
    return said ? [`  ${firstText(one, 'buyerName') || 'A buyer'}${date && ` on ${date}`}: ${said}`] : [];
  });
  return [`SHOWINGS: ${all.length} booked, ${held.length} held.`, ...told.slice(0, mostShowings)];
}

/** The home that a record is on, and how its showings went. */
export async function briefLines(type: string, record: AnyRecord, app: App): Promise<string[]> {
  const home = firstText(record, 'propertyRef').replace(/^property:/, '');
  const property = home && app.store.get(tableName('property'), home);
  return [..._dealRecordLines(property, 'THE HOME IT IS ON'), ...(type === 'listing' ? await showingLines(app, record.id) : [])];
}
