import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { once } from '#book/contacts/shared/sms-once.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { TextLine } from '../shared/routes.ts';

const keyOf = ({ id, at, text = '' }: TextLine): string => id || `${at}|${text}`;

function written({ at, fromMe, text }: TextLine, name: string): string {
  const time = new Date(at);
  const day = time.toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
  const clock = time.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' }).replace(/\s/, ' ');
  return `${day} ${clock} — ${fromMe ? 'You' : name}: ${text?.trim() || '(an attachment)'}`;
}

/** Writes the texts that are not in the contact's notes yet into one note. */
export async function _smsLog(
  { store }: App,
  contactId: string,
  rows: readonly TextLine[],
  given = '',
): Promise<{ logged: number; already: number; noteId?: string }> {
  const contact = store.get('contact', contactId);
  if (!contact) throw new Refusal('That contact is not on file.');
  const lines = rows.filter(({ text, attachment, at }) => (text?.trim() || attachment) && at).slice(0, 400);
  if (!lines.length) throw new Refusal('Nothing to log.');
  const filed = { entityType: 'contact', entityId: contactId, kind: 'text' };
  // Each Mac counts its texts for itself: a colleague's numbers mean other ones.
  const notes = (await store.find('note', filed)).filter(({ syncedFromInstall }) => !syncedFromInstall);
  const logged = new Set(notes.flatMap(({ smsIds = [] }) => smsIds));
  const fresh = lines.filter((line) => !logged.has(keyOf(line))).toSorted((a, b) => a.at.localeCompare(b.at));
  if (!fresh.length) return { logged: 0, already: lines.length };

  const [id, name] = [newId('Note-'), given.trim() || personName(contact) || 'Them'];
  await store.put('note', {
    id,
    cardId: `Card-${id}`,
    ...filed,
    contactId,
    contactName: name,
    noteType: 'text',
    origin: 'entity-note',
    text: [`Texts with ${name}`, ...once(fresh).map((line) => written(line, name))].join('\n'),
    date: fresh.at(-1)?.at,
    smsIds: fresh.map(keyOf),
  });
  return { logged: fresh.length, already: lines.length - fresh.length, noteId: id };
}
