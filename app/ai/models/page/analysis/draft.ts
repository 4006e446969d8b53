import type { Contact } from '#book/contacts/shared/contact.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { handOver } from '#core/page/download.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field, textArea } from '#core/page/kit/field.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { headerPerson, headerWords } from '#core/shared/header-words.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { mailIn, ownWords } from '../../shared/own-words.ts';

function runWith(id: string): Note | undefined {
  return Object.values(on._aiaData?.runsByKey ?? {})
    .flat()
    .find((run) => run.id === id);
}

async function copy(text: string, msg?: string): Promise<void> {
  if (await copyText(text)) on.showToast({ kind: 'success', title: 'Copied', msg });
  else on.showToast({ kind: 'error', title: 'Could not copy' });
}

export async function _aiaEmailText(runId: string): Promise<void> {
  const run = runWith(runId);
  const text = run && textOf(run);
  if (text) await copy(text, 'Analysis copied — paste it into an email or doc.');
}

/** A run as a mail to be written on: its own subject where it has one, else what it is about. */
export function _aiaEmailOpen(runId: string): void {
  const run = runWith(runId);
  if (!run) return;
  const { subject, body } = mailIn(ownWords(textOf(run)));
  const about = [run.promptName, on._aiaData?.company].filter(Boolean).join(' — ');
  const opened = openDialog({
    title: 'Write a mail from this',
    id: 'aiaEmailOverlay',
    width: 640,
    body: html`${field({ label: 'Subject', value: subject || about, more: { id: 'aiaEmailSubj' } })}${textArea({ label: 'Text', bare: true, rows: 14, value: body, more: { id: 'aiaEmailBody' } })}`,
    actions: [
      button({ label: 'Copy', icon: 'copy', press: call('_aiaEmailCopy') }),
      button({
        label: 'Download',
        icon: 'download',
        press: call('_aiaEmailDownload'),
        more: { title: 'As a draft for your mail program' },
      }),
      button({ label: 'Open in the composer', kind: 'primary', press: call('_aiaEmailSend') }),
    ],
  });
  keepsTyped(opened);
}

function draft(): { subject: string; body: string } {
  const typed = (id: string): string => document.querySelector<HTMLInputElement | HTMLTextAreaElement>(`#${id}`)?.value ?? '';
  return { subject: typed('aiaEmailSubj'), body: typed('aiaEmailBody') };
}

export async function _aiaEmailCopy(): Promise<void> {
  const { subject, body } = draft();
  await copy(subject ? `Subject: ${subject}\n\n${body}` : body);
}

async function candidates(): Promise<Contact[]> {
  const { entityType = '', entityId = '' } = on._aiaData ?? {};
  const isPerson = entityType === 'contact' || entityType === 'lead';
  // A deal names its main person; the others are linked to it, as those of any other record are.
  const personId = isPerson ? entityId : firstText(openRecord(), 'contactId');
  const [person, linked] = await Promise.all([
    personId ? ask(oneRecord, { type: isPerson ? entityType : 'contact', id: personId }) : undefined,
    isPerson ? undefined : entityType === 'company' ? ask(companyContacts, { companyId: entityId }) : ask(recordLinks, { id: entityId }),
  ]);
  const people = linked?.ok ? linked.links.filter((link) => link.entityType === 'contact').map(({ record }) => record as Contact) : [];
  const first = person?.ok ? [person.record as Contact] : [];
  return [...first, ...people.filter(({ id }) => !first.some((one) => one.id === id))];
}

/** The account that the record is, or belongs to; empty for one without any. */
export function accountId(): string {
  const { entityType = '', entityId = '' } = on._aiaData ?? {};
  return isAccount(entityType) ? entityId : firstText(openRecord(), 'companyId', 'partnerId');
}

/** The record that the analyses are about, which is the open one. */
function openRecord(): object {
  const page = on._entityDetailState;
  return page?.id === on._aiaData?.entityId ? (page?.record ?? {}) : {};
}

const greeting = /^\s*(?:hi|hello|hey|dear)\s+(\p{L}[\p{L}\p{M}.'’-]*)/imu;

/** Whom a text greets, among the people of the record; the only one there is, whatever it says. */
export async function _aiaEmailResolveTo(body: string): Promise<{ email: string; name: string }> {
  try {
    const greeted = greeting.exec(body)?.[1]?.toLowerCase();
    const people = await candidates();
    const isGreeted = ({ firstName, name = '' }: Contact): boolean =>
      greeted !== undefined && [firstName, name.split(' ')[0]].some((one) => one?.toLowerCase() === greeted);
    const person = people.find(isGreeted) ?? (people.length === 1 ? people[0] : undefined);
    const { firstName = '', lastName = '', name = '', email = '' } = person ?? {};
    return { email, name: `${firstName} ${lastName}`.trim() || name };
  } catch {
    return { email: '', name: '' };
  }
}

/** Hands the draft to the composer, from where the user sends it. */
export async function _aiaEmailSend(): Promise<void> {
  const { subject, body } = draft();
  const { email: to } = await _aiaEmailResolveTo(body);
  document.querySelector<HTMLDialogElement>('#aiaEmailOverlay')?.close();
  const bodyHtml = html`${body}`.text.replaceAll('\n', '<br>');
  await on._mailCompose({
    mode: 'new',
    to,
    subject,
    bodyHtml,
    companyId: accountId(),
    kind: 'oneoff',
    source: 'ai-insights',
  });
}

/** A header holds one line. */
const oneLine = (text: string): string => text.replace(/[\r\n]+/g, ' ');

/** The draft as a file that mail programs open for writing. */
export function draftFile({ subject, body }: { subject: string; body: string }, to: { email: string; name: string }): string {
  const head = [
    'X-Unsent: 1',
    to.email && `To: ${headerPerson({ name: oneLine(to.name), email: oneLine(to.email) })}`,
    `Subject: ${headerWords(oneLine(subject))}`,
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: 8bit',
  ];
  return [...head.filter(Boolean), '', body, ''].join('\r\n');
}

export async function _aiaEmailDownload(): Promise<void> {
  try {
    const written = draft();
    const text = draftFile(written, await _aiaEmailResolveTo(written.body));
    const name =
      written.subject
        .replace(/[^\p{L}\p{M}\p{N} _-]/gu, '')
        .trim()
        .slice(0, 60) || 'email-draft';
    handOver(`${name}.eml`, new Blob([text], { type: 'message/rfc822' }));
    on.showToast({ kind: 'success', title: 'Draft downloaded', msg: 'Open the .eml in Mail or Outlook to send.' });
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Download failed', msg: error instanceof Error ? error.message : String(error) });
  }
}

/** Looks for facts about the account in what is marked, else in the newest run of an analysis. */
export function _aiaEnrichScan(index: number): void {
  const data = on._aiaData;
  const entry = data?.prompts[index];
  if (!data || !entry) return;
  const marked = on._zvSelectionText();
  if (marked.length >= 12) return void on._zvEnrichScan(marked, accountId(), 'highlighted text');
  const [newest] = data.runsByKey[entry.key] ?? [];
  if (newest) void on._zvEnrichScan(textOf(newest), accountId(), entry.label || 'AI run');
}
