import { z } from 'zod';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import { addressesOf, opensAndClicks } from '../shared/engagement.ts';
import type { EmailTrack } from '../shared/track.ts';
import { trackingSummary, type TrackedType } from '../shared/tracking.ts';

type Person = Pick<Contact, 'id' | 'email' | 'altEmail' | 'emailCandidates'>;

async function peopleOf(store: Store, type: TrackedType, id: string): Promise<Person[]> {
  if (type === 'company') return store.find('contact', { companyId: id });
  const record = store.get(type, id) as (Person & { contactId?: string }) | null;
  const contact = record?.contactId ? store.get('contact', record.contactId) : null;
  return [record, contact].filter((one) => one !== null);
}

/** The tracked mails of a person, or of all an account's people, found by their ids and addresses, each once. */
export async function tracksOf(store: Store, type: TrackedType, id: string): Promise<EmailTrack[]> {
  const people = await peopleOf(store, type, id);
  return store.findAny('email_track', { contactId: people.map((one) => one.id), toKey: people.flatMap(addressesOf) });
}

const sent = { entityType: z.enum(['contact', 'company', 'lead']), entityId: z.string().min(1) };

export const answerTrackingSummary: Answered = answer(trackingSummary, sent, async ({ entityType, entityId }, { store }) => {
  const rows = await tracksOf(store, entityType, entityId);
  return { ok: true, sends: rows.length, ...opensAndClicks(rows) };
});
