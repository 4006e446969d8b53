import type { App } from '#core/server/app.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import type { Refused } from '#core/shared/route.ts';
import type { OfferedSequence } from '../shared/make-list.ts';

const mostOffered = 200;
const perCall = 500;

/** The sequences that anybody can be put into: an event keeps its own to its guests. */
export function offeredSequences({ store }: App): OfferedSequence[] {
  return store
    .getAll('sequence')
    .filter(({ archived, eventId, postEvent, source }) => !archived && !eventId && !postEvent && source !== 'event')
    .map(({ id, name, steps = [] }) => ({ id, name: name || id, steps: steps.length }))
    .toSorted((a, b) => a.name.localeCompare(b.name))
    .slice(0, mostOffered);
}

/** Puts any number of people into a sequence; who was enrolled before a failure stays so, and is counted. */
export async function enrolMany(
  app: App,
  contactIds: readonly string[],
  sequenceId: string,
): Promise<{ enrolled: number; blocked: number; error?: string }> {
  const total = { enrolled: 0, blocked: 0 };
  for (let from = 0; from < contactIds.length; from += perCall) {
    const answered = (await app.api(enrollContacts, { contactIds: contactIds.slice(from, from + perCall), sequenceId })) as
      | Refused
      | { ok?: true; enrolled?: number; blocked?: number };
    if (answered.ok === false) return { ...total, error: answered.error };
    total.enrolled += answered.enrolled ?? 0;
    total.blocked += answered.blocked ?? 0;
  }
  return total;
}
