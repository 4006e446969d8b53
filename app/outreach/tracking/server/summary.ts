import { z } from 'zod';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { addressesOf, opensAndClicks } from '../shared/engagement.ts';
import { trackingSummary, type TrackedType } from '../shared/tracking.ts';

const tracks = tableName('email_track');

type Person = Pick<Contact, 'id' | 'email' | 'altEmail' | 'emailCandidates'>;

async function peopleOf(store: Store, type: TrackedType, id: string): Promise<Person[]> {
  if (type === 'company') return store.find('contact', { companyId: id });
  const record = store.get(type, id) as (Person & { contactId?: string }) | null;
  const contact = record?.contactId ? store.get('contact', record.contactId) : null;
  return [record, contact].filter((one) => one !== null);
}

/** The tracked mails of these people, found by their ids and addresses, each once. */
function tracksOf(store: Store, people: readonly Person[]): Promise<AnyRecord[]> {
  return store.findAny(tracks, { contactId: people.map(({ id }) => id), toKey: people.flatMap(addressesOf) });
}

const sent = { entityType: z.enum(['contact', 'company', 'lead']), entityId: z.string().min(1) };

export const answerTrackingSummary: Answered = answer(trackingSummary, sent, async ({ entityType, entityId }, { store }) => {
  const rows = await tracksOf(store, await peopleOf(store, entityType, entityId));
  return { ok: true, sends: rows.length, ...opensAndClicks(rows) };
});
