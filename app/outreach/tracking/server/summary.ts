import { z } from 'zod';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { _trackOpenSuspect, type TrackedOpens } from '../shared/open-suspect.ts';
import { trackingSummary, type TrackedType, type TrackingSummary } from '../shared/tracking.ts';

const tracks = tableName('email_track');

type Person = Pick<Contact, 'id' | 'email' | 'altEmail' | 'emailCandidates'>;

async function peopleOf(store: Store, type: TrackedType, id: string): Promise<Person[]> {
  if (type === 'company') return store.find('contact', { companyId: id });
  const record = store.get(type, id) as (Person & { contactId?: string }) | null;
  const contact = record?.contactId ? store.get('contact', record.contactId) : null;
  return [record, contact].filter((one) => one !== null);
}

function addressesOf({ email, altEmail, emailCandidates = [] }: Person): string[] {
  return [email, altEmail, ...emailCandidates.map(({ address }) => address)].flatMap((address) => address?.trim().toLowerCase() || []);
}

/** The tracked mails of these people, found by their ids and addresses, each once. */
function tracksOf(store: Store, people: readonly Person[]): Promise<AnyRecord[]> {
  return store.findAny(tracks, { contactId: people.map(({ id }) => id), toKey: people.flatMap(addressesOf) });
}

function summaryOf(rows: readonly AnyRecord[]): TrackingSummary {
  const opened = rows.filter(({ openCount }) => Number(openCount) > 0);
  const opensSuspect = opened.filter((row) => _trackOpenSuspect(row as TrackedOpens)).length;
  return {
    sends: rows.length,
    opens: opened.length - opensSuspect,
    opensSuspect,
    clicks: rows.filter(({ clickCount }) => Number(clickCount) > 0).length,
  };
}

const sent = { entityType: z.enum(['contact', 'company', 'lead']), entityId: z.string().min(1) };

export const answerTrackingSummary: Answered = answer(trackingSummary, sent, async ({ entityType, entityId }, { store }) => {
  return { ok: true, ...summaryOf(await tracksOf(store, await peopleOf(store, entityType, entityId))) };
});
