import type { Contact } from '#book/contacts/shared/contact.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { ask } from '#core/page/ask.ts';
import { copyRich, copyText } from '#core/page/copy-text.ts';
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
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { greeting } from '#mail/mailbox/shared/reading/greeting.ts';
import { mailIn, ownWords, plainWords } from '../../shared/own-words.ts';
import { _aiAnswerHtml } from '../answer.ts';

function runWith(id: string): Note | undefined {
  return Object.values(on._aiaData?.runsByKey ?? {})
    .flat()
    .find((run) => run.id === id);
}

function tellCopied(isCopied: boolean, msg?: string): void {
  on.showToast(isCopied ? { kind: 'success', title: 'Copied', msg } : { kind: 'error', title: 'Could not copy' });
}

/** Copies a run as it looks, for a mail or a document. */
export async function _aiaEmailText(runId: string): Promise<void> {
  const run = runWith(runId);
  const text = run && textOf(run);
  if (text) tellCopied(await copyRich(_aiAnswerHtml(text), plainWords(text)), 'Analysis copied — paste it into an email or doc.');
}

/** A run as a mail to be written on: its own subject where it has one, else what it is about. */
export function _aiaEmailOpen(runId: string): void {
  const run = runWith(runId);
  if (!run) return;
  const { subject, body } = mailIn(ownWords(textOf(run)));
  const about = [run.promptName, on._aiaData?.company].filter(Boolean).join(' — ');
  const opened = openDialog({
    title: 'Write an email from this',
    id: 'aiaEmailOverlay',
    width: 640,
    body: html`${field({ label: 'Subject', value: subject || about, more: { id: 'aiaEmailSubj' } })}${textArea({ label: 'Text', bare: true, rows: 14, value: plainWords(body), more: { id: 'aiaEmailBody' } })}`,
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
  tellCopied(await copyText(subject ? `Subject: ${subject}\n\n${body}` : body));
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

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{M}'’-]+/gu) ?? [];

/** Those who bear the names that a text greets: two of one first name are told apart by the last, if that is given. */
function greetedIn(body: string, people: Contact[]): Contact[] {
  const lines = body.split('\n').map((line) => line.trim());
  const [greeted = ''] = lines.find((line) => greeting.test(line))?.split(/[,!:]/) ?? [];
  return wordsOf(greeted).reduce((left, word) => {
    const named = left.filter(({ firstName = '', lastName = '', name = '' }) =>
      wordsOf(withoutTitle(`${firstName} ${lastName}`.trim() || name)).includes(word),
    );
    return named.length ? named : left;
  }, people);
}

/** Whom a text greets, among the people of the record; the only one there is, whatever it says. */
export async function _aiaEmailResolveTo(body: string): Promise<{ email: string; name: string }> {
  try {
    const greeted = greetedIn(body, await candidates());
    const { firstName = '', lastName = '', name = '', email = '' } = (greeted.length === 1 && greeted[0]) || {};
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
  await on._mailCompose({
    mode: 'new',
    to,
    subject,
    bodyHtml: _inboxTextToHtml(body),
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
