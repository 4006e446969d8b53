import type { App } from '#core/server/app.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import type { OfferedSequence } from '../shared/make-list.ts';

const mostOffered = 200;

/** The sequences that anybody can be put into: an event keeps its own to its guests. */
export function offeredSequences({ store }: App): OfferedSequence[] {
  return store
    .getAll('sequence')
    .filter(({ archived, eventId, postEvent, source }) => !archived && !eventId && !postEvent && source !== 'event')
    .map(({ id, name, steps = [] }) => ({ id, name: name || id, steps: steps.length }))
    .toSorted((a, b) => a.name.localeCompare(b.name))
    .slice(0, mostOffered);
}

/**
 * In one go: each call of its own would begin the pace of the first mails anew, and write to several people at once. `held` says
 * how many were held back and why; empty for nobody.
 */
export async function enrolMany(
  app: App,
  contactIds: readonly string[],
  sequenceId: string,
): Promise<{ enrolled: number; held: string; error?: string }> {
  const answered = await app.api(enrollContacts, { contactIds: [...contactIds], sequenceId });
  if ('error' in answered) return { enrolled: 0, held: '', error: answered.error };
  const { enrolled = 0, blocked = 0, reasons = [] } = answered;
  return { enrolled, held: blocked ? `${blocked} held back: ${reasons.join(', ')}` : '' };
}
