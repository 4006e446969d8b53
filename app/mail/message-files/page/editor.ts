/** The page on which the templates for message files are written. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { drawInto, rewriteInto, say, show, typed } from '#core/page/form-lines.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, openDialog, pageHead, row, tabs, textArea, tryAgain } from '#core/page/kit.ts';
import { keepsTyped, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { newTemplate, readTemplate, templateFiles, type TemplateText, writeTemplate } from '../shared/routes.ts';
import { paper, templatePreview } from './paper.ts';

/** The template in the editor. */
let currentTplRel = '';
let tab: 'html' | 'text' = 'html';

const box = (id: string): HTMLTextAreaElement | null => document.querySelector(`#${id}`);
const nameOf = (rel: string): string => rel.replace(/^.*\/|\.eml$/g, '');

async function listTemplates(): Promise<void> {
  const answer = await ask(templateFiles, {});
  if (!answer.ok) return drawInto('tplList', empty({ text: answer.error, action: tryAgain(call('goPanel', 'templates')), alert: true }));
  const rows = answer.templates.map(({ rel }) =>
    row({ title: nameOf(rel), detail: rel, press: call('openTemplate', rel), more: { 'aria-current': rel === currentTplRel && 'true' } }),
  );
  rewriteInto(
    'tplList',
    rows.length
      ? html`${rows}`
      : empty({ text: 'No template yet.', action: button({ label: 'Write the first', small: true, press: call('showNewTemplate') }) }),
  );
}

export async function openTemplates(place: HTMLElement): Promise<void> {
  const add = button({ label: 'New template', icon: 'plus', kind: 'line', press: call('showNewTemplate') });
  if (!place.querySelector('#tplList'))
    place.innerHTML = html`${pageHead({ title: 'Message file templates', actions: add })}
      <div class="template-page">${card({ title: 'Templates', body: html`<div id="tplList"></div>` })}<div id="tplEditor">${empty({ text: 'Choose a template to change it.' })}</div></div>`.text;
  await listTemplates();
}

function editor(rel: string, { subject, htmlBody, plainBody }: TemplateText): Html {
  const body = (id: string, label: string, value: string): Html =>
    html`<div id="${id}Pane">${textArea({ label, bare: true, rows: 18, name: id, value, input: call('updatePreview'), more: { id, class: 'num', spellcheck: 'false' } })}</div>`;
  return card({
    title: html`<span id="tplEditorTitle">${nameOf(rel)}</span> <span id="tplEditorPath" class="muted sm">Emails/${rel}</span>`,
    actions: html`<span id="tplSaveStatus" role="status"></span>${button({ label: 'Save', small: true, kind: 'primary', press: call('saveTemplate') })}`,
    body: html`<div class="template-form">${field({ label: 'Subject', name: 'subject', value: subject, more: { id: 'tplSubject' } })}<div id="tplTabs"></div>
      <div>${body('tplHtmlBody', 'HTML', htmlBody)}${body('tplPlainBody', 'Plain text', plainBody)}</div><div id="tplPreview"></div></div>`,
  });
}

export async function openTemplate(rel: string): Promise<void> {
  const open = document.getElementById('tplEditor');
  if (open && changedFields(open).size && !(await showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard'))) return;
  const answer = await ask(readTemplate, { rel });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The template could not be read', msg: answer.error });
  currentTplRel = rel;
  drawInto('tplEditor', editor(rel, answer));
  switchTplTab('html');
  await listTemplates();
}

export function switchTplTab(wanted: string): void {
  tab = wanted === 'html' ? 'html' : 'text';
  const both = [
    { key: 'html', label: 'HTML' },
    { key: 'text', label: 'Plain text' },
  ];
  drawInto('tplTabs', tabs({ label: 'Form of the text', look: 'caps', tabs: both, on: tab, press: (key) => call('switchTplTab', key) }));
  show('tplHtmlBodyPane', tab === 'html');
  show('tplPlainBodyPane', tab === 'text');
  updatePreview();
}

export function updatePreview(): void {
  const plain = html`<div style="white-space:pre-wrap">${box('tplPlainBody')?.value}</div>`;
  drawInto(
    'tplPreview',
    tab === 'html' ? templatePreview(box('tplHtmlBody')?.value ?? '', '[Lighthouse scores table]') : paper(plain.text),
  );
}

export async function saveTemplate(): Promise<void> {
  const controls = ['tplSubject', 'tplHtmlBody', 'tplPlainBody'].flatMap((id) => box(id) ?? []);
  const [subject = '', htmlBody = '', plainBody = ''] = controls.map(({ value }) => value);
  if (!currentTplRel) return;
  say('tplSaveStatus', 'Saving...');
  const answer = await ask(writeTemplate, { rel: currentTplRel, subject, htmlBody, plainBody });
  if (!answer.ok) return say('tplSaveStatus', answer.error || 'Error saving', 'late');
  for (const [at, control] of controls.entries()) control.defaultValue = [subject, htmlBody, plainBody][at] ?? '';
  say('tplSaveStatus', '✓ Saved', 'ok');
}

export function showNewTemplate(): void {
  const line = (id: string, label: string): Html => field({ label, name: id, more: { id } });
  const dialog = openDialog({
    id: 'newTplCard',
    title: 'New template',
    width: 520,
    body: html`${line('newTplName', 'File name')}${line('newTplFolder', 'Folder')}${line('newTplSubject', 'Subject')}
      ${textArea({ label: 'HTML', name: 'newTplBody', rows: 6, hint: '{{FirstName}} is filled in for each person.', more: { id: 'newTplBody' } })}<p id="newTplWhy" role="alert"></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Create', kind: 'primary', press: call('createTemplate') }),
    ],
  });
  keepsTyped(dialog, () => changedFields(dialog).size > 0);
}

export async function createTemplate(): Promise<void> {
  const [name = '', folder = '', subject = '', htmlBody = ''] = ['newTplName', 'newTplFolder', 'newTplSubject', 'newTplBody'].map(typed);
  if (!name) return say('newTplWhy', 'Please enter a filename', 'late');
  const rest = atWork(document.querySelector<HTMLButtonElement>('#newTplCard .btn.primary'), 'Creating…');
  const answer = await ask(newTemplate, { name, folder, subject, htmlBody });
  rest();
  if (!answer.ok) return say('newTplWhy', `Error: ${answer.error || 'unknown'}`, 'late');
  document.querySelector<HTMLDialogElement>('#newTplCard')?.close();
  await listTemplates();
  await openTemplate(answer.rel);
}
