import { counted } from '#core/shared/counted.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import type { ScheduledEmail } from '../shared/scheduled-email.ts';
import type { Effects, StatusEffects } from './door.ts';

const stopping = new Set(['opt-out', 'REMOVE', 'stopped', 'call booked']);
const holding = new Set(['replied', 'paused']);
const none: Effects = { cancelled: 0, held: 0 };

export interface StatusWatch extends StatusEffects {
  noteWrite(write: Write): void;
}

export function makeStatusEffects(app: App): StatusWatch {
  const underWay = new Map<string, Promise<Effects>>();

  async function _statusStopSideEffects(status: string, contacts: readonly { id?: string }[]): Promise<Effects> {
    const ids = contacts.flatMap(({ id }) => id || []);
    if (!ids.length || !(stopping.has(status) || holding.has(status))) return none;
    const effects = { ...none };
    try {
      for (const id of ids) await changeSends(app, id, status, effects);
      if (stopping.has(status)) for (const id of ids) await endSequence(app, id, status, effects.cancelled);
    } catch (error) {
      app.log(`[status] ${status}: ${error instanceof Error ? error.message : error}`);
    }
    return effects;
  }

  return {
    _statusStopSideEffects,
    after: async (contactId) => (await underWay.get(contactId)) ?? none,
    noteWrite({ action, table, record, previous }) {
      const { id, status } = record as Contact;
      if (table !== 'contact' || action === 'delete' || !status || status === previous?.['status']) return;
      const effects = _statusStopSideEffects(status, [{ id }]).finally(() => {
        if (underWay.get(id) === effects) underWay.delete(id);
      });
      underWay.set(id, effects);
    },
  };
}

async function changeSends({ store, now }: App, contactId: string, status: string, effects: Effects): Promise<void> {
  const at = new Date(now()).toISOString();
  for (const { id } of await store.find('scheduled_email', { contactId })) {
    // The worker may have sent it since it was found.
    const send = store.get('scheduled_email', id);
    if (stopping.has(status) && ['pending', 'paused', 'handed'].includes(send?.status ?? '')) {
      await store.patch('scheduled_email', id, {
        status: 'cancelled',
        cancelledAt: at,
        cancelReason: status,
      } satisfies Partial<ScheduledEmail>);
      effects.cancelled += 1;
    } else if (holding.has(status) && send?.status === 'pending') {
      await store.patch('scheduled_email', id, { status: 'paused', pausedAt: at, pauseReason: status } satisfies Partial<ScheduledEmail>);
      effects.held += 1;
    }
  }
}

/** Of imports there are fields that no contact has by itself. */
const contactTable = tableName('contact');
/** The spellings that imports and older versions use for the sequence a person is in. */
const sequenceFields = ['currentSequence', 'sequence', 'Sequence'];

async function endSequence({ store, use }: App, id: string, status: string, cancelled: number): Promise<void> {
  const contact = store.get(contactTable, id);
  if (!contact) return;
  const inSequence = sequenceFields.some((field) => contact[field]);
  const isBooked = status === 'call booked' && String(contact['callBooked'] ?? '').toLowerCase() !== 'yes';
  const changes = {
    ...(inSequence && Object.fromEntries(sequenceFields.map((field) => [field, '']))),
    ...(isBooked && { callBooked: 'yes' }),
  };
  if (Object.keys(changes).length) await store.patch(contactTable, id, changes);
  if (!cancelled) return;
  const text = `Status set to ${status} — ${counted(cancelled, 'scheduled email')} cancelled`;
  await use(notes).addNoteToEntity('contact', id, { text, kind: 'sequence_unenroll', reason: status, system: true });
}
