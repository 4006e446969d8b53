/** A one-off mail for the people of a record, written to a message file for each of them. */
import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { show, typed } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { type Call, html, type Html, trusted } from '#core/page/html.ts';
import { button, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { closeOrAsk } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { namesInLetter } from '#book/contacts/shared/called-name.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { PlannedMail } from '#mail/composer/shared/compose.ts';
import { escapeText } from '#mail/composer/shared/text.ts';
import { generateOneoff, type Recipient } from '../../shared/message-files.ts';
import { mostFollowUps, schedule } from '../engage/follow-ups.ts';
import {
  byId,
  fillEditor,
  holdsOwnText,
  inWords,
  marked,
  markTabs,
  mayReplace,
  openForm,
  plainText,
  setValue,
  sheet,
  showOnSheet,
  tabRow,
  valueOf,
} from '../forms.ts';
import { sampleValues } from '../library/editor.ts';
import { libraryTemplate, loadFollowupLibrary } from '../library/library.ts';
import { audience, checkAndGenerate, emailTabs, runRow, switchEmailTab } from './generate.ts';

const dialogId = 'oneoffModal';
/** The subject and the body that files were last written from. */
let written = '';

const contentOf = (prefix: string): string => typed(`${prefix}OneoffSubject`) + on._zvHtmlToPlain(valueOf(`${prefix}OneoffHtml`));
/** Whether something stands here that went into no file yet, or a follow-up that is not planned. */
const holdsWork = (prefix: string): boolean => contentOf(prefix) !== written || plannedRows(prefix).length > 0;

function oneoffPane(prefix: string, close: Html): Html {
  const id = (part: string): string => `${prefix}Oneoff${part}`;
  const view = (part: string, label: string, key: string): [string, string, Call] => [
    id(`Tab${part}`),
    label,
    call('switchOneoffEditor', prefix, key),
  ];
  const small = (label: string, press: Call, more = {}): Html => button({ label, small: true, kind: 'quiet', press, more });
  const saving = html`${small('Save as template', call('openOneoffTemplateEditor', prefix))}${small('Manage', call('manageOneoffTemplates'))}`;
  const views = [
    view('Visual', 'Visual', 'visual'),
    view('Html', 'HTML', 'html'),
    view('Text', 'Plain', 'text'),
    view('Preview', 'Preview', 'preview'),
  ];
  return html`${field({ label: 'Subject', more: { id: id('Subject'), autofocus: true } })}
    ${select({ label: 'Load template', choices: [], change: call('_loadFuTemplateIntoOneoff', prefix, value), more: { id: id('FuPicker') } })}
    ${select({ label: 'Saved', choices: [], change: call('_oneoffPickSaved', prefix, value), end: saving, more: { id: id('TplPicker') } })}
    <div class="row">${tabRow('Body', 'caps', views)}<span class="grow"></span>${small('▼ Expand', call('toggleOneoffExpand', prefix), { id: id('ExpandBtn') })}</div>
    ${on._rteEditorHtml({ id: id('Rte'), label: 'Message', wrapId: id('RteWrap'), source: 'apart', files: true })}${on._rteSourceHtml(id('Rte'))}
    <textarea id="${id('Text')}" class="template-plain" aria-label="Plain text" readonly hidden></textarea>${sheet(id('Preview'), true)}
    <div id="${id('Followups')}"></div>
    <div class="block-bar">${button({ label: 'Add a follow-up', icon: 'plus', small: true, press: call('_oneoffAddFollowup', prefix), more: { id: id('AddFu') } })}</div>
    ${runRow(id('GenBtn'), id('Status'), call('generateOneoffEmails', prefix), true, close)}`;
}

const addressed = (people: readonly object[]): Recipient[] =>
  people.flatMap((one) => (firstText(one, 'email') ? { id: firstText(one, 'id'), email: firstText(one, 'email') } : []));

/** The record's own address, else the ticked people of its page, else all of them. A person without an address has nobody else. */
async function peopleOfPage(): Promise<Recipient[] | string> {
  const { type, id = '', record = {} } = on._entityDetailState ?? {};
  const own = firstText(record, 'email');
  if (type !== 'company' && own) {
    const [firstName, lastName, company] = [firstText(record, 'firstName'), firstText(record, 'lastName'), firstText(record, 'company')];
    return [{ id, email: own, firstName, lastName, company }];
  }
  const ticked = on._entitySelectedContactEmails();
  if (ticked.length) return ticked.map((email) => ({ email }));
  if (!id || type === 'contact' || type === 'lead') return [];
  if (type === 'company') {
    const answer = await ask(companyContacts, { companyId: id });
    return answer.ok ? addressed(answer.links.map(({ record: one }) => one)) : answer.error;
  }
  const named = firstText(record, 'contactId');
  const [linked, main] = await Promise.all([ask(recordLinks, { id }), named ? ask(oneRecord, { type: 'contact', id: named }) : undefined]);
  if (!linked.ok) return linked.error;
  const others = linked.links.flatMap(({ entityType, record: one }) => (entityType === 'contact' && one.id !== named ? one : []));
  return addressed([...(main?.ok ? [main.record] : []), ...others]);
}

export async function _oneoffOpen(): Promise<void> {
  const prefix = on._entityDetailState?.type === 'company' ? 'company' : 'detail';
  if (on._entityDetailState?.type === 'company' && on._zvCselNoAddress()) return;
  const people = await peopleOfPage();
  if (typeof people === 'string') return void showToast({ kind: 'error', title: 'Could not read the contacts', msg: people });
  [audience.people, written] = [people, ''];
  const [only] = people;
  const whom = people.length > 1 ? `One file each for ${counted(people.length, 'contact')}` : `For ${only?.email}`;
  const close = button({ label: 'Close', press: call('_oneoffClose', prefix) });
  const body = html`<p class="muted">${only ? `${whom}, to be sent from your mail program.` : 'Nobody here has an email address.'}</p>${emailTabs(prefix, 'One-off', oneoffPane(prefix, close), close)}`;
  const dialog = openForm({ id: dialogId, title: 'Message files', width: 720, body }, () => holdsWork(prefix));
  dialog.addEventListener('rte-change', () => setValue(`${prefix}OneoffText`, plainText(valueOf(`${prefix}OneoffHtml`))));
  on._rteSetAttachments(`${prefix}OneoffHtml`, []);
  switchEmailTab(prefix, 'oneoff');
  switchOneoffEditor(prefix, 'visual');
  await loadFollowupLibrary();
}

export async function _oneoffClose(prefix: string): Promise<void> {
  const dialog = byId<HTMLDialogElement>(dialogId);
  if (dialog) await closeOrAsk(dialog, holdsWork(prefix));
}

const views = { visual: ['Visual', 'RteWrap'], html: ['Html', 'Html'], text: ['Text', 'Text'], preview: ['Preview', 'Preview'] };

export function switchOneoffEditor(prefix: string, view: string): void {
  for (const [key, [tab, pane]] of Object.entries(views)) {
    show(`${prefix}Oneoff${pane}`, key === view);
    if (key === view) markTabs(`${prefix}OneoffTab${tab}`);
  }
  if (view === 'preview') showOnSheet(`${prefix}OneoffPreview`, _oneoffPreviewSubst(valueOf(`${prefix}OneoffHtml`)));
}

/** Loads what is given, and leaves the rest. */
export function _applyOneoffContent(prefix: string, subject?: string, htmlBody?: string, plainBody?: string): void {
  if (subject !== undefined) setValue(`${prefix}OneoffSubject`, subject);
  if (htmlBody !== undefined) fillEditor(`${prefix}OneoffRte`, htmlBody);
  const derived = htmlBody ? plainText(htmlBody) : undefined;
  if ((plainBody ?? derived) !== undefined) setValue(`${prefix}OneoffText`, plainBody ?? derived);
  switchOneoffEditor(prefix, byId(`${prefix}OneoffPreview`)?.hidden === false ? 'preview' : 'visual');
}

export async function _loadFuTemplateIntoOneoff(prefix: string, id: string): Promise<void> {
  const template = libraryTemplate(id);
  if (!template) return;
  if (holdsOwnText(`${prefix}OneoffRte`) && !(await mayReplace())) setValue(`${prefix}OneoffFuPicker`);
  else _applyOneoffContent(prefix, template.subject ?? '', template.body ?? '');
}

/** Shows the open record's values in place of the tokens, and samples where it has none. */
export function _oneoffPreviewSubst(content: string): string {
  const page = on._entityDetailState;
  const [contact, account] = page?.type === 'company' ? [{}, page.record] : [page?.record ?? {}, {}];
  const company = firstText(contact, 'company') || firstText(account, 'companyName', 'name');
  const url = firstText(contact, 'url') || firstText(account, 'companyUrl', 'url');
  const { first, last } = namesInLetter(contact);
  const known = {
    firstname: first,
    lastname: last,
    company,
    companyname: company,
    email: firstText(contact, 'email'),
    jobtitle: firstText(contact, 'jobTitle', 'title'),
    url,
    website: url,
    industry: firstText(account, 'companyIndustry', 'industry'),
    signature: '',
  };
  const samples = sampleValues();
  const values = new Map(Object.entries(known).map(([key, own]) => [key, escapeText(own) || samples.get(key)]));
  const fill = (token: string, name: string): string => {
    const found = values.get(name.toLowerCase());
    return found ? marked(trusted(found), token) : `<span title="filled per contact at send" style="color:#777">${token}</span>`;
  };
  return inWords(content, (words) => words.replace(/\{\{([a-z_]\w*)\}\}/gi, fill));
}

export function toggleOneoffExpand(prefix = 'detail'): void {
  const pressed = byId(`${prefix}OneoffExpandBtn`);
  if (!pressed) return;
  const grows = pressed.dataset['expanded'] !== '1';
  pressed.dataset['expanded'] = grows ? '1' : '0';
  pressed.textContent = grows ? '▲ Collapse' : '▼ Expand';
  for (const part of ['Rte', 'Html', 'Text', 'Preview'])
    byId(`${prefix}Oneoff${part}`)?.style.setProperty('min-height', grows ? '480px' : '180px');
}

const rowsOf = (prefix: string): Element[] => [...(byId(`${prefix}OneoffFollowups`)?.children ?? [])];

export function _oneoffAddFollowup(prefix: string): void {
  const remove = iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_oneoffRemoveFollowup', prefix, element) });
  const row = html`<div class="follow-up"><div class="row"><b>Follow-up</b><span class="grow"></span>${remove}</div>
    ${field({ label: 'Days later', type: 'number', more: { class: 'num fu-days-input', min: 1, placeholder: 3 } })}
    ${field({ label: 'Subject', more: { class: 'fu-subject-input' } })}${textArea({ label: 'Text', more: { class: 'fu-body-input' } })}</div>`;
  byId(`${prefix}OneoffFollowups`)?.insertAdjacentHTML('beforeend', row.text);
  show(`${prefix}OneoffAddFu`, rowsOf(prefix).length < mostFollowUps);
}

export function _oneoffRemoveFollowup(prefix: string, inside: Element): void {
  inside.closest('.follow-up')?.remove();
  show(`${prefix}OneoffAddFu`, true);
}

/** HTML that is written into a row stays HTML. */
function plannedRows(prefix: string): PlannedMail[] {
  return rowsOf(prefix).flatMap((row) => {
    const read = (name: string): string => row.querySelector<HTMLInputElement>(`.fu-${name}-input`)?.value.trim() ?? '';
    const paragraphs = read('body')
      .split(/\n{2,}/)
      .filter((part) => part.trim());
    const inlineBody = on._rteSanitizeHtml(paragraphs.map((part) => `<p>${part.replaceAll('\n', '<br>')}</p>`).join('\n'));
    const days = Math.max(0, Number.parseInt(read('days'), 10)) || 3;
    return read('subject') || inlineBody ? [{ days, inlineSubject: read('subject'), inlineBody, followupName: 'One-off follow-up' }] : [];
  });
}

export async function generateOneoffEmails(prefix: string): Promise<void> {
  const [content, planned] = [contentOf(prefix), plannedRows(prefix)];
  const mail = { subject: typed(`${prefix}OneoffSubject`), htmlBody: valueOf(`${prefix}OneoffHtml`) };
  const picked = on._rteAttachments[`${prefix}OneoffHtml`] ?? [];
  const answer = await checkAndGenerate({
    buttonId: `${prefix}OneoffGenBtn`,
    statusId: `${prefix}OneoffStatus`,
    checking: 'Checking contacts...',
    source: {},
    async generate(contacts) {
      const read = async (file: File) => ({
        name: file.name,
        mime: file.type || 'application/octet-stream',
        size: file.size,
        data: await base64Of(file),
      });
      const attachments = await Promise.all(picked.map(read)).catch(() => undefined);
      return attachments
        ? ask(generateOneoff, { contacts, ...mail, attachments, openFolder: true })
        : { ok: false, error: 'One of the files could not be read.' };
    },
  });
  if (!answer) return;
  written = content;
  if (!planned.length) return;
  const { ok, said } = await schedule(
    answer.generated.map(({ contactId }) => contactId),
    planned,
  );
  // Who mends a word and generates again doesn't mean a second follow-up.
  if (ok) byId(`${prefix}OneoffFollowups`)?.replaceChildren();
  show(`${prefix}OneoffAddFu`, rowsOf(prefix).length < mostFollowUps);
  showToast({ kind: ok ? 'success' : 'error', title: said, persistent: !ok });
}
