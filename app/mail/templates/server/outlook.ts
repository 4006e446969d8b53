/** The Outlook program on a Mac. An address that is looked for reaches the script as an argument, never as part of it. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import type { Refused } from '#core/shared/route.ts';
import { recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { contactHistory, openInOutlook, searchOutlook } from '../shared/message-files.ts';
import { contactBy } from './merge.ts';
import { _outlookOpenScript } from './outlook-open.ts';

/** Each property is read for a whole folder in one go: asking message by message takes minutes. */
const folders = `
const outlook = Application('Microsoft Outlook');
function mailsOf(folder) {
  const all = (folder === 'sent' ? outlook.sentItems : outlook.inbox).messages;
  const people = folder === 'sent' ? all.toRecipients.emailAddress() : all.sender().map((sender) => [sender]);
  const times = all.timeSent();
  return all.subject().map((subject, at) => ({
    folder,
    subject: subject || '',
    time: times[at],
    addresses: people[at].map((person) => ((person && person.address) || '').toLowerCase()),
    message: all[at],
  })).sort((a, b) => b.time - a.time);
}`;

const search = `${folders}
function run([wanted]) {
  const fits = (address) => (wanted.startsWith('@') ? address.endsWith(wanted) : address === wanted);
  const found = ['inbox', 'sent'].flatMap((folder) => mailsOf(folder).filter((mail) => mail.addresses.some(fits)).slice(0, 50));
  return JSON.stringify(found.map(({ folder, subject, time, addresses, message }) => ({
    folder,
    subject,
    address: addresses.find(fits),
    sentAt: time ? time.toISOString() : '',
    body: (message.plainTextContent() || '').slice(0, 20000),
  })));
}`;

async function askOutlook(
  { use }: App,
  script: string,
  args: string[],
  language: 'AppleScript' | 'JavaScript',
): Promise<{ ok: true; said: string } | Refused> {
  const programs = use(systemPrograms);
  if (programs.platform !== 'darwin') return { ok: false, error: 'The Outlook program can only be reached on a Mac.' };
  const ran = await programs.script(script, args, { language, patienceMs: 60_000 });
  return ran.ok ? { ok: true, said: ran.stdout.trim() } : { ok: false, error: `Outlook could not be asked: ${ran.error}` };
}

const found = z.array(z.object({ folder: z.string(), subject: z.string(), address: z.string(), sentAt: z.string(), body: z.string() }));
const text = z.string().optional();

export const outlookRoutes: Answered[] = [
  answer(searchOutlook, { address: text, domain: text }, async ({ address, domain }, app) => {
    const wanted = address?.trim() || (domain?.trim() && `@${domain.trim()}`);
    if (!wanted) return { ok: false, error: 'There is no address or website to look for.' };
    const asked = await askOutlook(app, search, [wanted.toLowerCase()], 'JavaScript');
    if (!asked.ok) return asked;
    return { ok: true, emails: found.parse(JSON.parse(asked.said)).toSorted((a, b) => b.sentAt.localeCompare(a.sentAt)) };
  }),

  answer(openInOutlook, { folder: text, address: text, subject: text }, async ({ folder = '', subject = '' }, app) => {
    // Every subject holds an empty one: Outlook would open whichever mail comes first.
    if (!/[^"\\\s]/.test(subject)) return { ok: false, error: 'This email has no subject, by which Outlook could find it. Open it there.' };
    const asked = await askOutlook(app, _outlookOpenScript(/sent/i.test(folder) ? 'SENT' : 'INBOX', subject), [], 'AppleScript');
    if (!asked.ok) return asked;
    if (asked.said === 'ok') return { ok: true };
    // They don't reach the script, so such a mail may well be there.
    if (asked.said === 'not found' && /["\\]/.test(subject))
      return { ok: false, error: 'Outlook can’t be asked for a subject with quotation marks. Open it there.' };
    return {
      ok: false,
      error: asked.said === 'not found: folder' ? 'Outlook has no such folder.' : 'Outlook has no such message any more.',
    };
  }),

  answer(contactHistory, { email: z.string() }, async ({ email }, app) => {
    const contact = await contactBy(app, '', email);
    const mail = contact ? await app.api(recordMail, { type: 'contact', id: contact.id }) : { emails: [] };
    return 'error' in mail ? mail : { ok: true, history: mail.emails };
  }),
];
