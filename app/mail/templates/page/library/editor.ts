/** The editor of one template of the library. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, radio, select } from '#core/page/kit.ts';
import { closeOrAsk, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { companyList } from '#book/companies/shared/company-list.ts';
import { escapeText } from '#mail/composer/shared/text.ts';
import { deleteFollowup, type Followup, saveFollowup, type TemplateFields } from '../../shared/template.ts';
import { offerLibrary } from '../files/generate.ts';
import { byId, closeForm, openForm, setChoices, sheet, showOnSheet, valueOf } from '../forms.ts';
import { _eb, _ebLoad } from './builder.ts';
import { folderNames, libraryTemplate, loadFollowupLibrary } from './library.ts';
import { _ebRender } from './render.ts';

const dialogId = 'followupEditorModal';
/** Null while a new template is written. */
export let _followupEditingId: string | null = null;
/** The form as it was opened. */
let untouched = '';

function bodyNow(): string {
  return _eb.on ? _ebRender(_eb.blocks) : valueOf('fuBody') || (byId('fuBodyRte')?.innerHTML ?? '');
}

function fieldsNow(): TemplateFields {
  const folder = byId<HTMLSelectElement>('fuEventFolder');
  return {
    name: valueOf('fuName').trim(),
    description: valueOf('fuDesc'),
    subject: valueOf('fuSubject'),
    body: on._rteSanitizeHtml(bodyNow()),
    mode: document.querySelector<HTMLInputElement>('[name=fuMode]:checked')?.value === 'ai' ? 'ai' : 'template',
    shared: byId<HTMLInputElement>('fuShared')?.checked ?? false,
    blocks: _eb.on ? _eb.blocks : null,
    eventId: folder?.value,
    eventName: folder?.value ? folder.selectedOptions[0]?.dataset['nm'] : undefined,
  };
}

const isChanged = (): boolean => JSON.stringify(fieldsNow()) !== untouched;

function formHtml({ name, description, subject, mode, shared = false }: Partial<Followup>): Html {
  const modes = [
    radio({ name: 'fuMode', value: 'template', label: 'As written', checked: mode !== 'ai' }),
    radio({
      name: 'fuMode',
      value: 'ai',
      label: 'AI',
      checked: mode === 'ai',
      more: { title: 'Marks it (AI) in lists, as one to have reworded. It is sent as it stands.' },
    }),
  ];
  return html`<div class="template-columns">
    <div>
      ${field({ label: 'Name', value: name, more: { id: 'fuName', autofocus: true } })}
      ${field({ label: 'Description', value: description, more: { id: 'fuDesc' } })}
      ${field({ label: 'Subject', value: subject, more: { id: 'fuSubject' } })}
      <div class="field" role="group" aria-label="Mode"><label>Mode</label>${modes}<span class="grow"></span>${checkbox({ label: 'Agreed by the team', checked: shared, more: { id: 'fuShared', title: 'A mark for yourself: the template stays on this computer.' } })}</div>
      ${on._rteEditorHtml({ id: 'fuBodyRte', label: 'Body', wrapId: 'fuBodyRteWrap', source: 'button', allVariables: true })}
    </div>
    <div class="template-preview">
      ${select({ label: 'Preview for', choices: [{ value: '', label: '— sample data —' }], change: call('refreshFollowupPreview'), more: { id: 'fuPreviewCompany' } })}
      ${sheet('fuPreview')}
    </div>
  </div>`;
}

function openEditor(template: Followup | null): void {
  _followupEditingId = template?.id ?? null;
  const actions = [
    button({ label: 'Delete', kind: 'danger', press: call('deleteFollowupTemplate'), more: { id: 'fuDeleteBtn', hidden: !template } }),
    html`<span class="grow"></span>`,
    button({ label: 'Cancel', press: call('_fuCancel') }),
    button({ label: 'Save', kind: 'primary', press: call('saveFollowupTemplate', element) }),
  ];
  const title = template ? 'Edit Template' : 'New Template';
  openForm({ id: dialogId, titleId: 'followupEditorTitle', title, width: 1120, body: formHtml(template ?? {}), actions }, isChanged);
  on._wkInvNote(template);
  _fuEnsureFolderPicker(template?.eventId, template?.eventName);
  _initFuBodyRte();
  on._rteSetHtml('fuBodyRte', template?.body ?? '');
  _ebLoad(template);
  _fuStickyFooter();
  untouched = JSON.stringify(fieldsNow());
  void _populateFollowupPreviewCompanies();
}

export function newFollowupTemplate(): void {
  openEditor(null);
}

export function editFollowupTemplate(id: string): void {
  const template = libraryTemplate(id);
  if (template) openEditor(template);
}

export function closeFollowupEditor(): void {
  closeForm(dialogId);
}

export async function _fuCancel(): Promise<void> {
  const dialog = byId<HTMLDialogElement>(dialogId);
  if (dialog) await closeOrAsk(dialog, isChanged());
}

export function _initFuBodyRte(): void {
  byId('fuBodyRteWrap')?.addEventListener('rte-change', refreshFollowupPreview);
}

/** Keeps Save in sight while a long template scrolls. */
export function _fuStickyFooter(): void {
  byId(dialogId)?.classList.add('pinned-foot');
}

export function _fuEnsureFolderPicker(eventId = '', eventName = ''): void {
  if (!byId('fuEventFolder')) {
    const hint = 'Event folders group templates in the library. Moving a template here does not change which sequence uses it.';
    const picker = select({ label: 'Folder', choices: [], hint, more: { id: 'fuEventFolder' } });
    byId('fuDesc')?.parentElement?.insertAdjacentHTML('afterend', html`<div id="fuEventFolderWrap">${picker}</div>`.text);
  }
  const folders = folderNames();
  if (eventId && !folders.has(eventId)) folders.set(eventId, eventName || 'Event');
  const option = ([value, name]: [string, string]): Html =>
    html`<option${attributes({ value, 'data-nm': name, selected: value === eventId })}>📁 ${name}</option>`;
  const sorted = [...folders].toSorted(([, a], [, b]) => a.localeCompare(b));
  const picker = byId('fuEventFolder');
  if (picker) picker.innerHTML = html`<option value="">(No folder)</option>${sorted.map(option)}`.text;
}

export async function _populateFollowupPreviewCompanies(): Promise<void> {
  if (!byId('fuPreviewCompany')) return;
  const mode = new URLSearchParams(on._zvModeQ(true)).get('mode') ?? '';
  const answer = await ask(companyList, { mode, first: 200 });
  const names = 'companies' in answer ? answer.companies.map(({ name }) => ({ value: name, label: name })) : [];
  setChoices('fuPreviewCompany', '— sample data —', names);
}

/** What stands for each token where nobody is written to yet; all of it HTML. */
export function sampleValues(company = 'Harbor Supply'): Map<string, string> {
  const name = escapeText(company);
  const values = {
    firstname: 'Alex',
    lastname: 'Smith',
    company: name,
    companyname: name,
    industry: 'Manufacturing',
    website: 'https://harborsupply.example',
    url: 'https://harborsupply.example',
    email: 'alex@harborsupply.example',
    jobtitle: 'VP Marketing',
    ai_insights: `${name} opened two sites this year, and is looking for suppliers who can grow with it.`,
    prev_subject: 'Re: your website',
    signature: '<br>Thanks,<br>Your Name',
    psi_mobile_performance: '72',
    psi_desktop_performance: '88',
  };
  return new Map(Object.entries(values));
}

export function refreshFollowupPreview(): void {
  const body = _eb.on ? _ebRender(_eb.blocks) : (byId('fuBodyRte')?.innerHTML ?? '');
  const values = sampleValues(valueOf('fuPreviewCompany') || undefined);
  const filled = body.replace(/\{\{(\w+)\}\}/g, (written, name: string) => values.get(name.toLowerCase()) ?? written);
  showOnSheet('fuPreview', filled, _eb.on ? 'Add a piece from the palette, or start from a preset' : 'Preview will appear here');
}

export async function saveFollowupTemplate(pressed?: HTMLButtonElement): Promise<void> {
  const [id, fields] = [_followupEditingId ?? undefined, fieldsNow()];
  if (!fields.name) {
    byId('fuName')?.focus();
    return void showToast({ kind: 'error', title: 'Name required' });
  }
  const rest = atWork(pressed, 'Saving…');
  const changed = id ? changedSince(JSON.parse(untouched) as TemplateFields, fields) : fields;
  const answer = await ask(saveFollowup, { id, ...changed });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
  closeFollowupEditor();
  showToast({ kind: 'success', title: id ? 'Template updated' : 'Template saved', msg: fields.name });
  await Promise.all([loadFollowupLibrary(), byId('bulkEmailTemplate') && offerLibrary()]);
  const from = on._evEmailEditFrom;
  if (from && from.id === on._entityDetailState?.id) await on._entityDetailRefresh();
}

export async function deleteFollowupTemplate(given?: string): Promise<void> {
  const id = given || _followupEditingId;
  if (!id) return;
  const question = `Delete template "${libraryTemplate(id)?.name ?? id}"?`;
  if (!(await showConfirm(question, await on._fuDeleteWarnings([id]), 'Delete'))) return;
  const answer = await ask(deleteFollowup, { id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Delete failed', msg: answer.error });
  if (_followupEditingId === id) closeFollowupEditor();
  showToast({ kind: 'success', title: 'Deleted' });
  await loadFollowupLibrary();
}
