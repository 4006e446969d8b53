/** Message files for many people at once: from a template of the library, or from a template file. */
import { ask } from '#core/page/ask.ts';
import { drawInto, say, show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, field, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readTemplate, templateFiles } from '#mail/message-files/shared/routes.ts';
import { checkContacts, generateEmls, generateOneoff } from '../../shared/message-files.ts';
import type { Generated, Recipient } from '../../shared/message-files.ts';
import { followupTemplates } from '../../shared/template.ts';
import { byId, inWords, marked, markTabs, openForm, setChoices, sheet, showOnSheet, statusLine, tabRow, valueOf } from '../forms.ts';

/** Who the open dialog writes to. */
export const audience: { people: Recipient[] } = { people: [] };

export interface Run {
  buttonId: string;
  statusId: string;
  checking: string;
  source: { followupId?: string; templateRel?: string };
  generate(contacts: Recipient[]): Promise<Generated | Refused>;
}

/** Checks the people, and writes their files only when nobody is blocked. A check that fails stops it too. */
export async function checkAndGenerate({ buttonId, statusId, checking, source, generate }: Run): Promise<Generated | undefined> {
  const [pressed, contacts] = [byId<HTMLButtonElement>(buttonId), audience.people];
  if (!pressed || pressed.disabled) return undefined;
  const stop = (words: string): undefined => {
    pressed.disabled = false;
    return void say(statusId, words, 'late');
  };
  if (!contacts.length) return stop('Nobody here has an email address.');
  pressed.disabled = true;
  say(statusId, checking, 'soon');
  const checked = await ask(checkContacts, { contacts, ...source });
  if (!checked.ok) return stop(`The contacts could not be checked, so nothing was written: ${checked.error}`);
  if (checked.blocked.length)
    return stop(['Blocked:', ...checked.blocked.map(({ name, email, reason }) => `${name || email} — ${reason}`)].join('\n'));
  say(statusId, 'Generating...', 'soon');
  const answer = await generate(contacts);
  if (!answer.ok) return stop(answer.error || 'Error generating emails');
  say(statusId, `✓ ${answer.generated.length} .eml files saved to out/`, 'ok');
  pressed.hidden = true;
  pressed.insertAdjacentHTML(
    'afterend',
    button({ label: '✕ Done', kind: 'line', press: call('_emlRunDone', element, buttonId, statusId) }).text,
  );
  return answer;
}

export function _emlRunDone(done: HTMLElement, buttonId: string, statusId: string): void {
  const pressed = byId<HTMLButtonElement>(buttonId);
  if (pressed) Object.assign(pressed, { hidden: false, disabled: false });
  say(statusId, '');
  done.remove();
}

/** How the run goes, and its button; `close` stands before it where the dialog has one. */
export function runRow(buttonId: string, statusId: string, press: Call, isReady: boolean, close?: Html): Html {
  const go = button({ label: 'Generate', kind: 'primary', disabled: !isReady, press, more: { id: buttonId } });
  return html`<div class="template-run">${statusLine(statusId)}${close}${go}</div>`;
}

function templatePane(prefix: 'bulk' | 'all', changed: Call, buttonId: string, run: Call, close?: Html): Html {
  return html`${select({ label: 'Template', choices: [], change: changed, more: { id: `${prefix}EmailTemplate` } })}
    ${field({ label: 'Subject', more: { id: `${prefix}EmailSubject`, placeholder: 'The template’s own' } })}
    <div id="${prefix}EmailPreviewWrap" hidden>${sheet(`${prefix}EmailPreview`)}</div>${runRow(buttonId, `${prefix}EmailStatus`, run, false, close)}`;
}

/** Previews the chosen template, with markers where each person's own values will stand. */
async function previewChoice(
  prefix: string,
  buttonId: string,
  names: string[],
  table: string,
  read: (choice: string) => Promise<string>,
): Promise<void> {
  const choice = valueOf(`${prefix}EmailTemplate`);
  const pressed = byId<HTMLButtonElement>(buttonId);
  if (pressed) pressed.disabled = !choice;
  const body = choice && (await read(choice));
  if (valueOf(`${prefix}EmailTemplate`) !== choice) return;
  const box = `<span style="padding:2px 8px;border-radius:3px;background:#eee;color:#666;font-size:11px">${table}</span>`;
  const nameOf = (token: string): string => names.find((name) => name.toLowerCase() === token.toLowerCase()) ?? token;
  const mark = (words: string): string =>
    words.replace(/\{\{(\w+)\}\}/g, (_, token: string) => marked(nameOf(token))).replaceAll('INSERTTABLE', box);
  show(`${prefix}EmailPreviewWrap`, body !== '');
  showOnSheet(`${prefix}EmailPreview`, inWords(body, mark));
}

/** The pane for template files; it is filled once it stands in the page, by `offerTemplateFiles`. */
export const templateFilePane = (close?: Html): Html =>
  templatePane('all', call('onAllEmailTemplateChange'), 'allEmailGenBtn', call('generateAllEmails'), close);

export async function offerTemplateFiles(): Promise<void> {
  const answer = await ask(templateFiles, {});
  const files = 'templates' in answer ? answer.templates : [];
  setChoices(
    'allEmailTemplate',
    '— select —',
    files.map(({ rel }) => ({ value: rel, label: rel })),
  );
  if (!files.length) say('allEmailStatus', 'error' in answer ? answer.error : 'There are no template files yet.');
}

export function onAllEmailTemplateChange(): Promise<void> {
  return previewChoice('all', 'allEmailGenBtn', ['FirstName'], '[table]', async (rel) => {
    const template = await ask(readTemplate, { rel });
    return 'htmlBody' in template ? template.htmlBody : '';
  });
}

export async function generateAllEmails(): Promise<void> {
  const templateRel = valueOf('allEmailTemplate');
  if (!templateRel) return;
  await checkAndGenerate({
    buttonId: 'allEmailGenBtn',
    statusId: 'allEmailStatus',
    checking: 'Checking...',
    source: { templateRel },
    generate: (contacts) => ask(generateEmls, { contacts, templateRel, subject: typed('allEmailSubject'), openFolder: true }),
  });
}

export function onBulkEmailTemplateChange(): Promise<void> {
  return previewChoice('bulk', 'bulkEmailGoBtn', ['FirstName', 'Company'], '[PSI table]', async (id) => {
    const answer = await ask(followupTemplates, {});
    const template = answer.ok ? answer.followups.find((one) => one.id === id) : undefined;
    return template?.htmlBody || template?.body || '';
  });
}

export async function runBulkEmail(): Promise<void> {
  const followupId = valueOf('bulkEmailTemplate');
  if (!followupId) return;
  await checkAndGenerate({
    buttonId: 'bulkEmailGoBtn',
    statusId: 'bulkEmailStatus',
    checking: 'Checking contacts...',
    source: { followupId },
    generate: (contacts) => ask(generateOneoff, { contacts, followupId, subject: typed('bulkEmailSubject'), openFolder: true }),
  });
}

/** The two ways of a dialog for message files: from a template file, or the other one. */
export function emailTabs(prefix: string, other: string, otherPane: Html, close?: Html): Html {
  const tabs = tabRow('Source', 'keys', [
    [`${prefix}EmailTab1`, 'Template', call('switchEmailTab', prefix, 'template')],
    [`${prefix}EmailTab2`, other, call('switchEmailTab', prefix, 'oneoff')],
  ]);
  return html`${tabs}<div id="${prefix}TemplateTab">${templateFilePane(close)}</div><div id="${prefix}OneoffTab">${otherPane}</div>`;
}

export function switchEmailTab(given: string, tab: string): void {
  const prefix = given === 'company' || given === 'detail' ? given : 'all';
  const isTemplate = tab === 'template';
  markTabs(`${prefix}EmailTab${isTemplate ? 1 : 2}`);
  show(`${prefix}TemplateTab`, isTemplate);
  show(`${prefix}OneoffTab`, !isTemplate);
  if (isTemplate) void offerTemplateFiles();
}

/** Fills the open dialog's choice of the library's templates; where there are none yet, one can be written from here. */
export async function offerLibrary(): Promise<void> {
  const answer = await ask(followupTemplates, {});
  const templates = answer.ok ? answer.followups : [];
  setChoices(
    'bulkEmailTemplate',
    '— select template —',
    templates.map(({ id, name = '' }) => ({ value: id, label: name })),
  );
  if (!answer.ok) return say('bulkEmailStatus', answer.error, 'late');
  say('bulkEmailStatus', '');
  const write = button({ label: 'New template', icon: 'plus', small: true, kind: 'line', press: call('newFollowupTemplate') });
  if (!templates.length) drawInto('bulkEmailStatus', html`There are no templates yet. ${write}`);
}

/** For the contacts that are ticked in the grid. */
export async function openBulkEmailModal(): Promise<void> {
  const { ids, items } = on._getSelectionForType('contact');
  if (!ids.length)
    return void showToast({ kind: 'info', title: 'No contact is selected', msg: 'Tick people in the list of contacts first.' });
  // The server reads the rest of each from the book. A row that the grid doesn't hold is known by its id alone.
  const reachable = items.filter((row) => firstText(row, 'email') || Object.keys(row).length === 1);
  audience.people = reachable.map((row) => ({ id: firstText(row, 'contactId', 'id'), email: firstText(row, 'email') }));
  const library = templatePane('bulk', call('onBulkEmailTemplateChange'), 'bulkEmailGoBtn', call('runBulkEmail'));
  const body = html`<p id="bulkEmailCount" class="muted">${counted(ids.length, 'contact')} selected</p>${emailTabs('all', 'Library', library)}`;
  openForm({ id: 'bulkEmailModal', title: 'Message files', width: 680, body });
  switchEmailTab('all', 'oneoff');
  await offerLibrary();
}
