import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { notes } from '#book/notes/server/door.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { statusEffects } from '#outreach/sequences/server/door.ts';
import { migrateSequences, updateCallBooked, updateStatus } from '../shared/contact-routes.ts';
import { hasOptedOut, isOptedOut, isOutOfReach } from '../shared/contact-status.ts';
import type { Contact } from '../shared/contact.ts';
import { withoutOptOut } from './allowed-again.ts';

function contactAt({ store, use }: App, { contactId, email }: { contactId?: string | undefined; email: string }): Contact | null {
  return store.get('contact', contactId || use(notes).getContactIdByEmail(email) || '');
}

/** Whoever came by a form or an event and asks for no more mail is on file as a lead. */
async function optLeadsOut(app: App, email: string): Promise<{ ok: true; updated: number; cancelled: number }> {
  const leads = (await app.use(addressIndex)()).withAddress(email).filter(({ type }) => type === 'lead');
  let cancelled = 0;
  for (const { id } of leads) {
    // Their status may tell whether they have a seat.
    await app.store.patch('lead', id, { unsubscribed: true });
    await app.use(notes).addNoteToEntity('lead', id, { text: 'Marked as opt-out', kind: 'status', system: true });
    cancelled += (await app.use(statusEffects).after(id)).cancelled;
  }
  return { ok: true, updated: leads.length, cancelled };
}

const who = { email: z.string(), contactId: z.string().optional() };

export const answerStatus: Answered[] = [
  answer(updateStatus, { ...who, status: z.string(), liftOptOut: z.boolean().optional() }, async ({ status, liftOptOut, ...sent }, app) => {
    const before = contactAt(app, sent);
    const isOut = isOptedOut(status);
    if (!before) return isOut && sent.email ? optLeadsOut(app, sent.email) : { ok: true, updated: 0, cancelled: 0 };
    const wasOut = hasOptedOut(before);
    if (isOptedOut(before.status) && !isOut && !liftOptOut) return { ok: true, updated: 1, cancelled: 0, staysOptedOut: true };
    // Who is taken out of a sequence is no easier to reach for that.
    if (status === 'stopped' && isOutOfReach(before))
      return { ok: true, updated: 1, cancelled: (await app.use(statusEffects)._statusStopSideEffects(status, [before])).cancelled };
    await app.store.patch('contact', before.id, { ...(liftOptOut && withoutOptOut(before)), status });
    const said = isOut ? 'Marked as opt-out' : 'Opt-out removed';
    if (isOut !== wasOut) await app.use(notes).addNoteToEntity('contact', before.id, { text: said, kind: 'status', system: true });
    const { cancelled } = await app.use(statusEffects).after(before.id);
    return { ok: true, updated: 1, cancelled };
  }),
  answer(updateCallBooked, { ...who, callBooked: z.enum(['yes', '']) }, async ({ callBooked, ...sent }, app) => {
    const { store, use } = app;
    const contact = contactAt(app, sent);
    if (!contact) return { ok: false, error: 'This contact is not on file any more.' };
    const { id, companyId, partnerId, status: before = '' } = contact;
    const account = companyId ? { companyId } : partnerId && { partnerId };
    const status = callBooked ? 'call booked' : before.toLowerCase() === 'call booked' ? '' : before;
    await store.patch('contact', id, { callBooked, status: isOptedOut(before) || isOutOfReach(contact) ? before : status });
    await use(statusEffects).after(id);
    // One conversation with an account is enough: nobody there gets further steps. Their own statuses stay.
    const people = callBooked ? (account ? await store.find('contact', account) : [contact]) : [];
    for (const person of people) await use(statusEffects)._statusStopSideEffects('call booked', [person]);
    return { ok: true };
  }),
  answer(migrateSequences, {}, async (_, { store }) => {
    const waiting = await store.findAny('scheduled_email', { status: ['pending', 'paused', 'processing', 'handed'] });
    const enrolled = Map.groupBy(
      waiting.filter(({ contactId, sequenceId }) => contactId && sequenceId),
      ({ contactId = '' }) => contactId,
    );
    let [contacts, updated] = [0, 0];
    async function stamp(id: string, currentSequence: string): Promise<void> {
      if (await store.patch('contact', id, { currentSequence }, { actor: 'system' })) updated += 1;
    }
    for (const [id, rows] of enrolled) {
      await pause();
      const contact = store.get('contact', id);
      if (contact) contacts += 1;
      const isThere = rows.some(({ sequenceId }) => sequenceId === contact?.currentSequence);
      if (contact && !isThere) await stamp(id, rows.at(-1)!.sequenceId!);
    }
    // A name that came with a list says where somebody was elsewhere.
    const isOurs = (sequence: string): boolean => sequence.startsWith('Seq-') || store.get('sequence', sequence) !== null;
    const left = (await store.findLiteSoon('contact', ['currentSequence'])).filter(({ id }) => !enrolled.has(id));
    for (const { id, currentSequence } of left) if (currentSequence && isOurs(String(currentSequence))) await stamp(id, '');
    return { ok: true, contacts, updated };
  }),
];
