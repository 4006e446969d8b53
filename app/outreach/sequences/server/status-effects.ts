import { counted } from '#core/shared/counted.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { isCallBooked, outOfSequence } from '#book/contacts/shared/outreach.ts';
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import { sendQueue, type Effects, type StatusEffects } from './door.ts';
import { sharingAddress } from './person.ts';
import { goesOn, ruleFor } from './queue.ts';
import { resuming } from './resume.ts';
import { isAhead } from './worker/file-sent.ts';

const stopping = new Set(['opt-out', 'REMOVE', 'stopped', 'call booked']);
const holding = new Set(['replied', 'paused']);
const none: Effects = { cancelled: 0, held: 0 };

export interface StatusWatch extends StatusEffects {
  noteWrite(write: Write): void;
}

export function makeStatusEffects(app: App): StatusWatch {
  function failed(status: string, error: unknown): Effects {
    app.log(`[status] ${status}: ${reasonOf(error)}`);
    return none;
  }
  const underWay = new Map<string, Promise<Effects>>();

  async function _statusStopSideEffects(status: string, contacts: readonly { id?: string }[]): Promise<Effects> {
    const ids = contacts.flatMap(({ id }) => id || []);
    if (!ids.length || !(stopping.has(status) || holding.has(status))) return none;
    const effects = { ...none };
    try {
      for (const id of ids) await changeSends(app, id, status, effects);
      if (stopping.has(status)) for (const id of ids) await endSequence(app, id, status, effects.cancelled);
    } catch (error) {
      failed(status, error);
    }
    return effects;
  }

  return {
    _statusStopSideEffects,
    after: async (contactId) => (await underWay.get(contactId)) ?? none,
    noteWrite({ action, table, record, previous }) {
      if (action === 'delete' || (table !== 'contact' && table !== 'lead')) return;
      const { id, status = '' } = record as Contact;
      const before = previous?.['status'] ?? '';
      // A guest's status tells of their seat.
      const isNews = status !== before && !(table === 'lead' && record['eventId']);
      // A flag says it as well as a status, and it holds for all records with their address.
      const leaves = hasOptedOut(record) && !hasOptedOut(previous ?? {});
      if (!isNews && !leaves) return;
      const goesOnNow = before === 'paused' && (!status || status === 'active');
      const stop = async (): Promise<Effects> =>
        leaves
          ? _statusStopSideEffects(stopping.has(status) ? status : 'opt-out', [{ id }, ...(await sharingAddress(app, record as Contact))])
          : _statusStopSideEffects(status, [{ id }]);
      // One after another: of a hold and its end at once the later one counts.
      const effects = (underWay.get(id) ?? Promise.resolve(none))
        .then(() => (goesOnNow && !leaves ? resumePaused(app, id) : stop()))
        .catch((error: unknown) => failed(status, error))
        .finally(() => {
          if (underWay.get(id) === effects) underWay.delete(id);
        });
      underWay.set(id, effects);
    },
  };
}

/** What was held with the person goes on with them; what a reply holds stays. */
async function resumePaused(app: App, contactId: string): Promise<Effects> {
  const [held, resumed] = [await app.store.find('scheduled_email', { contactId, status: 'paused' }), resuming(app)];
  for (const { id } of held.toSorted((a, b) => (a.dueAt ?? '').localeCompare(b.dueAt ?? ''))) {
    // The one before it may have moved it.
    const row = app.store.get('scheduled_email', id);
    if (row?.pauseReason === 'paused') await app.use(sendQueue).change(id, ['paused'], await resumed(row));
  }
  return none;
}

/** A sequence may go on after a reply or a booked call, but never after an opt-out. */
async function changeSends(app: App, contactId: string, status: string, effects: Effects): Promise<void> {
  const queue = app.use(sendQueue);
  const rule = ruleFor(status);
  const rows = (await app.store.find('scheduled_email', { contactId })).filter((row) => !(rule && goesOn(app, row, rule)));
  if (stopping.has(status)) {
    effects.cancelled += await queue.cancel(rows, status);
    await queue.endTasks(rows);
  }
  const held = { status: 'paused', pausedAt: new Date(app.now()).toISOString(), pauseReason: status };
  // Whom the user puts on hold gets nothing from the cloud either; who answers is still reminded of the event that they come to.
  const from = status === 'paused' ? (['pending', 'handed'] as const) : (['pending'] as const);
  for (const { id } of holding.has(status) ? rows : []) if (await queue.change(id, from, held)) effects.held += 1;
}

/** Of imports there are fields that no contact has by itself. */
const contactTable = tableName('contact');

/** The sequence that a person is in still after a booked call: their present one, or another that goes on. */
async function goesOnIn(app: App, contactId: string, current: unknown): Promise<string | undefined> {
  const rows = (await app.store.find('scheduled_email', { contactId })).filter(isAhead);
  const left = rows.filter((row) => goesOn(app, row, 'stopOnCallBooked')).map(({ sequenceId }) => sequenceId);
  return left.find((sequenceId) => sequenceId === current) ?? left[0];
}

async function endSequence(app: App, id: string, status: string, cancelled: number): Promise<void> {
  const { store, use } = app;
  const contact = store.get(contactTable, id);
  if (!contact) return;
  const currentSequence = status === 'call booked' ? await goesOnIn(app, id, contact['currentSequence']) : undefined;
  // A call with one person takes their colleagues out of their sequences too, and is no call with them.
  const isNewCall = status === 'call booked' && !isCallBooked(contact);
  const isTheirs = contact['status'] === status;
  const changes = {
    ...outOfSequence(contact),
    ...(currentSequence && { currentSequence }),
    ...(isNewCall && isTheirs && { callBooked: 'yes' }),
  };
  if (Object.keys(changes).length) await store.patch(contactTable, id, changes);
  if (!cancelled) return;
  const text = `${isNewCall && !isTheirs ? 'A call was booked with a colleague' : `Status set to ${status}`} — ${counted(cancelled, 'scheduled email')} cancelled`;
  await use(notes).addNoteToEntity('contact', id, { text, kind: 'sequence_unenroll', reason: status, system: true });
}
