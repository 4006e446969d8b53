import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { keptFromOutside } from '#ai/mcp/server/door.ts';
import { withBreaks, withoutMarks } from '#ai/models/shared/own-words.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _inboxCleanSubject } from '#mail/inbox/shared/turns/threads.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { answering } from '#mail/mailbox/shared/triage-drafts.ts';
import { CLAUDE_DRAFT } from '../shared/kinds.ts';
import { addressesIn, isSameSubject, mailOf, type Mail } from '../shared/mail-book.ts';
import { draftFromOutside, type Drafted, type OutsideDraft } from '../shared/queue-routes.ts';
import { proposals } from './door.ts';
import { mailAt } from './overtaken.ts';
import { people } from './people.ts';

const most = { subject: 250, body: 100_000, recipients: 25, why: 200, preview: 2000 };
const anAddress = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i;

/** An address in angle brackets is none. */
const aTag = /<[a-z][a-z\d]*(?:\s[^<>]*)?\/?>/i;

const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

function faultOf(subject: string, body: string, to: readonly string[]): string {
  if (!subject) return 'subject is required';
  if (!body) return 'body is required';
  if (body.length > most.body) return 'the body is too long for one email';
  if (!to.length) return 'to is required: email addresses or contact ids';
  const wrong = to.filter((item) => item.includes('@') && !anAddress.test(item));
  return wrong.length ? `not an email address: ${wrong.join(', ')}` : '';
}

/** Why somebody who is named by id can't be written to: a mail to the others alone is not what was asked for. */
function unreachable(contacts: ReadonlyMap<string, Contact | null>): string {
  const unknown = [...contacts].flatMap(([id, contact]) => (contact ? [] : id));
  if (unknown.length) return `no contact has the id ${unknown.join(', ')}: find it with search_records, or give the address`;
  const silent = [...contacts.values()].flatMap((contact) => (contact?.email?.trim() ? [] : displayName('contact', contact ?? {})));
  return silent.length ? `no email address is on file for ${silent.join(', ')}: give one, or leave them out` : '';
}

/** Assistants also write "Dana Lee <dana@x.example>". */
const withoutNames = (to: string): string => to.replace(/(?<![^,;<>])[^,;<>]*<([^\s<>@]+@[^\s<>]+)>/g, '$1');

/** The received mail that a draft answers: the one that it is about, else the last of that subject from whom it is to. */
async function answeredBy(
  app: App,
  { subject, email, entityId }: { subject: string; email: string; entityId: string },
): Promise<AnyMail | undefined> {
  const isKept = await keptFromOutside(app);
  const isTheirs = ({ isIn, addresses, row }: Mail): boolean =>
    isIn && !isKept(row) && [...addresses, ...addressesIn(row.replyTo)].includes(email.toLowerCase());
  const named = mailAt(app, entityId);
  if (named) return isTheirs(named) ? named.row : undefined;
  if (_inboxCleanSubject(subject) === subject) return undefined;
  const received = (await app.store.findAny('email', { addr: [email.toLowerCase()] })).map(mailOf);
  return received
    .filter((mail) => isTheirs(mail) && isSameSubject(mail.row.subject, subject))
    .reduce<Mail | undefined>((last, mail) => (last && last.at > mail.at ? last : mail), undefined)?.row;
}

async function make(input: OutsideDraft, app: App): Promise<Drafted | Reply> {
  const subject = oneLine(input.subject ?? '').slice(0, most.subject);
  const written = firstText(input, 'body');
  const items = (typeof input.to === 'string' ? withoutNames(input.to).split(/[,;\s]+/) : (input.to ?? []).map(withoutNames))
    .map((item) => item.trim())
    .filter(Boolean)
    .slice(0, most.recipients);
  const isKept = await keptFromOutside(app);
  const ids = items.filter((item) => !item.includes('@'));
  const contacts = new Map(ids.map((id) => [id, isKept({ id }) ? null : app.store.get('contact', id)]));
  const fault = faultOf(subject, written, items) || unreachable(contacts);
  if (fault) return refuse(400, fault);

  const { ok: recipients, optedOut } = people(app, items);
  const [first] = recipients;
  if (!first && optedOut) return refuse(400, 'every recipient is opted out or do-not-contact; nothing drafted');
  if (!first) return refuse(400, 'no recipient found: use email addresses, or contact ids from search_records');

  const [type, entityId] = [firstText(input, 'entity_type', 'entityType'), firstText(input, 'entity_id', 'entityId')];
  // An assistant says "deal" or "account"; and a proposal about a record that isn't there would end unseen.
  const named = type && entityId ? app.use(anyRecords).find([entityId]).get(entityId) : undefined;
  if (type && entityId && (!named || isKept(named.record)))
    return refuse(400, `no record has the id ${entityId}: find it with search_records, or leave it out`);
  const about = named ? { entityType: named.type, entityId } : { entityType: first.contactId && 'contact', entityId: first.contactId };
  const html = aTag.test(written) ? written : '';
  const body = html ? oneLine(app.use(mailReading).textOfHtml(written)) : withoutMarks(withBreaks(written));
  const to = recipients.map(({ email }) => email).join(', ');
  const id = newId('ClaudeDraft-', 5);
  const answered = await answeredBy(app, { subject, email: first.email, entityId });
  const thread = answered && answering(answered);
  const mail = { id, ...about, contactId: first.contactId, contactEmail: first.email, to, subject, body, html, ...thread };
  const draft = await app.store.put('email_send', { ...mail, kind: 'claude', source: 'claude', status: 'generated', unsigned: true });
  const proposal = await app.use(proposals).propose({
    kind: CLAUDE_DRAFT,
    job: 'claude_draft',
    ...about,
    who: recipients.map(({ name, email }) => name || email).join(', '),
    title: `Email Claude drafted: ${subject}`,
    why: ['You asked Claude to draft this', firstText(input, 'why').slice(0, most.why)].filter(Boolean),
    preview: { kind: 'email', to, subject, body: body.slice(0, most.preview) },
    action: { type: 'send_draft', draftId: id },
    stamp: `claude:${id}`,
  });
  return { ok: true, draft: { ...draft, to, subject }, proposal, skipped: optedOut };
}

const text = z.string().optional();
const to = z.union([z.string(), z.array(z.string())]).optional();
export const answerOutsideDraft: Answered = answer(
  draftFromOutside,
  { to, subject: text, body: text, entity_type: text, entity_id: text, entityType: text, entityId: text, why: text },
  make,
);
