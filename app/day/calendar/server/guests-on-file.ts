import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { startingBetween } from './starting.ts';

const day = 86_400_000;
/** Whoever was met for the first time is put on file in the days after. */
const [behind, ahead] = [14 * day, 60 * day];

/** The ids of the latest meetings and of those ahead, by the addresses of their guests. */
export const meetingsByGuest: Service<() => Promise<Map<string, string[]>>> = service('the meetings by their guests');

export function readGuests(app: App): () => Promise<Map<string, string[]>> {
  const { store, now } = app;
  return keptBy(
    app,
    'the meetings by their guests',
    () => `${store.tableVersion('activity')} ${localDay(new Date(now()))}`,
    async () => {
      const found = new Map<string, string[]>();
      for (const { id, attendees } of await startingBetween(store, 'activity', now() - behind, now() + ahead))
        for (const guest of Array.isArray(attendees) ? attendees : []) {
          const email = firstText(Object(guest), 'email').toLowerCase();
          if (email) found.set(email, [...(found.get(email) ?? []), id]);
        }
      return found;
    },
  );
}

/** Somebody invited by address alone, and put on file afterwards, has the meeting on their page and their account's. */
export async function placeMeetings(app: App, { action, record, previous, actor }: Write): Promise<void> {
  const [email, before] = [record, previous ?? {}].map((one) => firstText(one, 'email').toLowerCase());
  if (action === 'delete' || actor !== 'user' || !email || email === before) return;
  for (const id of (await app.use(meetingsByGuest)()).get(email) ?? []) {
    const { contactId = '', contactIds = [] } = app.store.get('activity', id) ?? {};
    if (contactId === record.id || contactIds.includes(record.id)) continue;
    const people = { contactIds: [...contactIds, record.id], contactId: contactId || record.id };
    await app.store.patch('activity', id, people, { actor: 'system', reason: 'a guest is on file' });
  }
}
