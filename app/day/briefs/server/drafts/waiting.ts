/** The mails that were written for the user and wait for a yes. */
import type { App } from '#core/server/app.ts';
import { mapInSteps } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { proposals } from '#ai/agents/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { findMail } from '#mail/mailbox/server/door.ts';
import { directionOf, wasSettled, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { isStaleDraft, staleDraftKeys } from '../../shared/draft-skip.ts';
import type { DraftRow } from '../../shared/morning-brief.ts';
import { isWaitingDraft, waitingStatuses } from '../../shared/send-draft.ts';

const isForReview = (row: EmailSend): boolean =>
  isWaitingDraft(row) && row.kind !== 'user_draft' && directionOf(row, 'email_send') === 'out';

/** The contact or lead that a draft was written to. */
export function namedIn({ store }: App, row: EmailSend & { entityType?: string; entityId?: string }): Contact | Lead | null {
  return store.get('contact', row.contactId ?? '') ?? (row.entityType === 'lead' ? store.get('lead', row.entityId ?? '') : null);
}

async function contactsOf({ store, use }: App, rows: readonly EmailSend[]): Promise<Map<EmailSend, Contact[]>> {
  const names = await use(addressIndex)();
  const found = await mapInSteps(rows, (row): [EmailSend, Contact[]] => {
    const addresses = _emailHeaderAddrs(String(row.to || row.contactEmail || '')).map(({ email }) => email);
    const known = addresses.flatMap((address) => names.withAddress(address)).flatMap(({ type, id }) => (type === 'contact' ? id : []));
    const ids = new Set([row.contactId ?? '', ...known]);
    return [row, [...ids].map((id) => store.get('contact', id)).filter((contact) => contact !== null)];
  });
  return new Map(found);
}

/** Whether the mail that a draft answers was answered in another way, or needs no answer any more. */
function isSettled({ store }: App, { inReplyToEmailId: id = '' }: EmailSend): boolean {
  const answered = findMail(store, id);
  return answered !== undefined && wasSettled(answered.mail);
}

/** Whether a draft was written to somebody who was deleted since. Its link to them goes a moment after they do. */
function isToNobody({ store }: App, { contactId, entityType, entityId }: EmailSend & { entityType?: string; entityId?: string }): boolean {
  if (!entityId || (contactId && contactId !== entityId)) return false;
  return (entityType === 'contact' || entityType === 'lead') && !store.get(entityType, entityId);
}

/** Those that still make sense: none to a person whom a sequence writes to by now, or who may not be written to any more. */
export async function notStale<Row extends EmailSend>(app: App, rows: readonly Row[]): Promise<Row[]> {
  const people = await contactsOf(app, rows);
  const contacts = [...people.values()].flat();
  const [keys, dead] = [staleDraftKeys(contacts), staleDraftKeys(contacts.filter(_doNotContact))];
  const isStale = (row: Row): boolean => {
    // The user asked the chat for it, whoever it is to.
    if (row.source === 'chat') return false;
    // Whoever clicks or answers is mostly in a sequence, and the user's rule wants a follow-up all the same.
    return isStaleDraft(row, row.source === 'engagement-auto' ? dead : keys);
  };
  return rows.filter((row) => !isStale(row) && !isToNobody(app, row) && !isSettled(app, row));
}

export function draftRow(row: EmailSend, person: object | undefined): DraftRow {
  const { id, contactId = '', to, contactEmail = '', subject = '', updatedAt = '', createdAt = '' } = row;
  const address = [to ?? contactEmail].flat().join(', ');
  return {
    type: 'draft',
    id,
    contactId,
    name: (person && displayName('contact', person)) || address,
    company: firstText(person ?? {}, 'company'),
    to: address,
    subject,
    snippet: (row.bodyText || row.body || '')
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, 160),
    at: updatedAt || createdAt,
  };
}

/** The AI's drafts, the newest first. What an agent proposes is asked about in its own list. */
export async function draftsToReview(app: App): Promise<DraftRow[]> {
  const [waiting, older] = await Promise.all([
    app.store.findAny('email_send', { status: waitingStatuses }),
    app.store.find('email_send', { kind: 'auto_draft' }),
  ]);
  const queue = app.use(proposals);
  const proposed = new Set([...(await queue.pending()), ...(await queue.unsent())].flatMap(({ action }) => action?.draftId ?? []));
  const each = new Map([...waiting, ...older].filter(isForReview).map((row) => [row.id, row]));
  const [isErrand, isWork] = [await app.use(wall).errands(), await app.use(wall).mailOf('work')];
  const fresh = await notStale(
    app,
    [...each.values()].filter((row) => !proposed.has(row.id) && !isErrand(row) && isWork(row, 'out')),
  );
  const people = await contactsOf(app, fresh);
  return fresh.map((row) => draftRow(row, namedIn(app, row) ?? people.get(row)?.[0])).toSorted((a, b) => b.at.localeCompare(a.at));
}

/** The unsent draft that answers a mail, whoever had it written. */
export async function draftAnswering({ store }: App, mailId: string): Promise<EmailSend | undefined> {
  const drafts = await store.findAny('email_send', { status: waitingStatuses });
  return drafts.find((draft) => draft.inReplyToEmailId === mailId && isWaitingDraft(draft));
}

/** What was written to one person, drafts too. */
export function writtenTo({ store }: App, person: object & { id: string }): Promise<EmailSend[]> {
  const address = firstText(person, 'email');
  // Older drafts have the address as it was typed.
  const contactEmail = [...new Set([address, comparable(address)])].filter(Boolean);
  return store.findAny('email_send', { contactId: [person.id], contactEmail });
}

/** What was written for the user goes to the person's present address; an answer goes where its question came from. */
export async function followAddress({ table, record, previous }: Write, app: App): Promise<void> {
  if (table !== 'contact' && table !== 'lead') return;
  const [before, now] = [previous, record].map((one) => comparable(one?.['email']));
  if (!before || !now || before === now) return;
  for (const row of await writtenTo(app, { ...previous, id: record.id })) {
    if (![row.contactId, namedIn(app, row)?.id].includes(record.id)) continue;
    const to = _emailHeaderAddrs(String(row.to || row.contactEmail || '')).map(({ email }) => email);
    if (!isForReview(row) || row.inReplyTo || row.inReplyToEmailId || !to.includes(before)) continue;
    const contactEmail = comparable(row.contactEmail) === before ? now : row.contactEmail;
    await app.store.patch('email_send', row.id, { to: to.map((email) => (email === before ? now : email)).join(', '), contactEmail });
  }
}

/** A draft to one person that waits already. People may share an address: one that was written to another of them is not theirs. */
export async function waitingTo(app: App, person: object & { id: string }): Promise<EmailSend | undefined> {
  const isTheirs = (row: EmailSend): boolean => {
    const named = namedIn(app, row);
    return !named || named.id === person.id || displayName('contact', named) === displayName('contact', person);
  };
  return (await writtenTo(app, person)).find((row) => isForReview(row) && !isSettled(app, row) && isTheirs(row));
}
