/** One `.eml` file a person, written into `out` for the user's mail program to send. */
import { basename } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { _sanitizeHtmlAllow } from '#core/server/html-sanitize.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { saveEml } from '#book/record-page/shared/report-routes.ts';
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import type { MailToWrite, OutgoingFile } from '#mail/mailbox/shared/outgoing.ts';
import { templateMessage } from '#mail/message-files/server/door.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import { _applyEmailVarMap } from '../shared/merge-variables.ts';
import { checkContacts, generateEmls, generateOneoff } from '../shared/message-files.ts';
import type { Generated, Objection, Recipient } from '../shared/message-files.ts';
import { personAt, valuesFor } from './merge.ts';

declare module '#mail/mailbox/shared/message.ts' {
  interface EmailSend {
    /** The template file that it was made from. */
    templateRel?: string;
  }
}

interface Person {
  contact: Partial<Contact>;
  name: string;
  email: string;
  /** Why they must not be written to; empty when they may. */
  objection: string;
}

/** The people as they are on file now, each address once. */
async function peopleOf(app: App, recipients: readonly Recipient[]): Promise<Person[]> {
  const people = new Map<unknown, Person>();
  for (const { id = '', contactId = id, ...given } of recipients) {
    await pause();
    const email = (given.email || app.store.get('contact', contactId)?.email || '').trim().toLowerCase();
    const contact = { ...((await personAt(app, contactId, email)) ?? (given as Partial<Contact>)), email };
    const name = contact.name || [contact.firstName, contact.lastName].filter(Boolean).join(' ');
    const objection = isFullAddress(email) ? await whyNoMail(app, email) : 'has no email address';
    const person = { contact, name, email, objection };
    if (!people.has(email)) people.set(email || person, person);
  }
  return [...people.values()];
}

const blockedOf = (people: readonly Person[]): Objection[] =>
  people.flatMap(({ name, email, objection }) => (objection ? [{ name, email, reason: objection }] : []));

interface Source {
  followupId?: string | undefined;
  templateRel?: string | undefined;
}

async function warningsFor({ store }: App, people: readonly Person[], { followupId, templateRel }: Source): Promise<Objection[]> {
  const earlier = await store.findAny('email_send', { contactEmail: people.flatMap(({ email }) => email || []) });
  const same = earlier.filter((row) => (followupId && row.followupId === followupId) || (templateRel && row.templateRel === templateRel));
  const had = new Set(same.map(({ contactEmail }) => contactEmail));
  return people.flatMap(({ name, email }) => (had.has(email) ? [{ name, email, reason: 'was written to with this template before' }] : []));
}

async function writeFile(app: App, stem: string, message: MailToWrite, openFolder: boolean): Promise<{ ok: true; file: string } | Refused> {
  const eml = await app.use(sending).asFile(app.loadConfig(), message);
  const saved = await app.api(saveEml, { filename: `${safeFileName(stem, 100) || 'email'}.eml`, eml, openFolder });
  return saved.ok ? { ok: true, file: basename(saved.path) } : saved;
}

interface Letter extends Source {
  subject: string;
  html: string;
  attachments?: OutgoingFile[] | undefined;
  openFolder?: boolean | undefined;
}

async function generate(app: App, recipients: readonly Recipient[], letter: Letter): Promise<Generated | Reply> {
  const { followupId, templateRel, attachments = [], openFolder = false } = letter;
  const people = await peopleOf(app, recipients);
  const [blocked] = blockedOf(people);
  if (!people.length) return refuse(400, 'There is nobody to write to.');
  if (!letter.html.trim()) return refuse(400, 'The email has no text yet.');
  if (blocked) return refuse(409, `${blocked.name || blocked.email} — ${blocked.reason}. No file was written.`);

  const generated: Generated['generated'] = [];
  const insights = {};
  for (const { contact, name, email } of people) {
    const { id: contactId = '', companyId = '' } = contact;
    const { vars, table, markup } = await valuesFor(app, { contact, companyId, text: letter.subject + letter.html, insights });
    const subject = _applyEmailVarMap(letter.subject, vars, '', { into: 'subject', markup });
    const filled = _applyEmailVarMap(letter.html, vars, table, { into: 'html', markup });
    // A template file is the user's own and keeps its style sheet; the library holds colleagues' templates too.
    const html = templateRel ? filled : _sanitizeHtmlAllow(filled);
    const isLast = generated.length === people.length - 1;
    const message = { to: [email], subject, html, attachments };
    const written = await writeFile(app, `${name || email} - ${subject}`, message, openFolder && isLast);
    if (!written.ok) return refuse(500, `${written.error} ${counted(generated.length, 'file')} had been written before that.`);
    const made = { ...(followupId && { followupId }), ...(templateRel && { templateRel }), emlPath: `out/${written.file}` };
    const whose = { to: email, contactEmail: email, contactName: name, contactId, companyId };
    await app.store.put('email_send', { id: newId('snd_', 8), status: 'generated', kind: 'oneoff', subject, ...whose, ...made });
    generated.push({ file: written.file, email, contactId });
    await pause();
  }
  app.broadcast({ type: 'mail_changed' });
  return { ok: true, generated };
}

const text = z.string().optional();
/** Whole rows of a grid are taken too, whatever their other cells hold. */
const cell = z.string().optional().catch(undefined);
const contacts = z.array(
  z.object({
    id: cell,
    contactId: cell,
    email: cell,
    name: cell,
    firstName: cell,
    lastName: cell,
    company: cell,
    companyId: cell,
    url: cell,
    jobTitle: cell,
  }),
);
const openFolder = z.boolean().optional();
const attachments = z.array(z.object({ name: z.string(), mime: z.string(), size: z.number(), data: z.string() })).optional();

export const messageFileRoutes: Answered[] = [
  answer(checkContacts, { contacts, followupId: text, templateRel: text }, async ({ contacts: recipients, ...source }, app) => {
    const people = await peopleOf(app, recipients);
    return { ok: true, blocked: blockedOf(people), warnings: await warningsFor(app, people, source) };
  }),

  answer(
    generateOneoff,
    { contacts, subject: text, followupId: text, htmlBody: text, attachments, openFolder },
    ({ contacts: recipients, subject, htmlBody, ...more }, app) => {
      const template = more.followupId ? app.store.get('followup', more.followupId) : { subject: '', body: htmlBody, htmlBody };
      if (!template) return refuse(404, 'That template was deleted meanwhile.');
      const html = template.htmlBody || template.body || '';
      return generate(app, recipients, { ...more, subject: subject?.trim() || template.subject || '', html });
    },
    { maxBytes: 40 * 1024 * 1024 },
  ),

  answer(
    generateEmls,
    { contacts, templateRel: z.string(), subject: text, openFolder },
    async ({ contacts: recipients, subject, ...more }, app) => {
      const template = await templateMessage(app, more.templateRel);
      const html = template.htmlBody || _inboxTextToHtml(template.plainBody);
      return generate(app, recipients, { ...more, subject: subject?.trim() || template.subject, html, attachments: template.files });
    },
  ),
];
