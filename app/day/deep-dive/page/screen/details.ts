/** The record's own fields: what they say in the third column, and their editor in the fourth. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, facts, field, partHead, select, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { isProtected, labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { describeCompany } from '../../shared/describe.ts';
import { _ddState } from '../state.ts';
import { _ddRenderHeader } from './header.ts';
import { showCompanies } from './list.ts';
import { drawContent, fill } from './place.ts';
import { saveEditor } from './save.ts';
import type { DeepDiveSection } from './section.ts';

const never = new Set(
  `cardid id type createdat updatedat count primarycontactid name createdby updatedbyinstallid createdbyinstallid installid ownerinstallid
  instanceid icp icpscore icpgrade icpfit icpanalyzedat hasicp lighthouse lighthousesummary lighthousedata lighthousescores emailed lastemailed
  lastactivityat lastinat accountteam starred starredcompanies
  customeroverride customerbucketauto space inboxgroup ownedproducts rowtype notessummary emailopened emailclicked lastemailopenat lastemailclickat`.split(
    /\s+/,
  ),
);

/** Whether a field is none of a record's details. */
export function _ddNeverField(key: string): boolean {
  return isProtected(key) || never.has(key.toLowerCase());
}

const labelled = [
  ['companyName', 'Name', 'name'],
  ['companyUrl', 'Website', 'url'],
  ['companyPhone', 'Phone', 'phone'],
  ['companyIndustry', 'Industry', 'industry'],
  ['companyDescription', 'Description', 'description'],
  ['companyRevenue', 'Revenue', 'revenue'],
  ['companyEmployees', 'Employees', 'employees'],
  ['companyAddress', 'Address', 'address'],
  ['companyCity', 'City', 'city'],
  ['companyState', 'State', 'state'],
  ['companyZip', 'ZIP', 'zip'],
] as const;
const labelledKeys = new Set<string>(labelled.flatMap(([key, , other]) => [key, other]));

/** The record's other fields that say something, under their keys. */
function othersOf(record: Partial<AnyRecord>): [key: string, value: string][] {
  return Object.entries(record).flatMap(([key, value]): [string, string][] => {
    // An account's manager is its owner under an older name.
    const isTwice = key === 'nam' && value === record['accountOwner'];
    const isOwn = isTwice || labelledKeys.has(key) || _ddNeverField(key) || /^(?:_|company)/i.test(key);
    const text = typeof value === 'object' ? '' : String(value ?? '');
    return isOwn || !text.trim() || text.startsWith('data:') ? [] : [[key, text]];
  });
}

export function _ddDetailsView(record: Partial<AnyRecord>): Html {
  const known = labelled.flatMap(([key, label, other]): [string, string][] => {
    const text = firstText(record, key, other);
    const shown = key === 'companyRevenue' && Number(text) ? fullMoney(Number(text)) : text;
    return text ? [[label, shown]] : [];
  });
  const all = [...known, ...othersOf(record).map(([key, text]): [string, string] => [labelOf(key), text])];
  const none = empty({ text: 'No details — edit in the next column.' });
  return html`${partHead({ title: 'Details' })}<div class="dd-facts">${all.length ? facts(all) : none}</div>`;
}

const formats = ['currency', 'percent', 'number', 'date', 'phone', 'email', 'url'];

/** The fields that the editor offers: a company's usual ones, what else the record holds, and what its type declares. */
function editable(type: string, record: Partial<AnyRecord>): [key: string, label: string, value: string][] {
  const usual =
    type === 'company' ? labelled.map(([key, label, other]): [string, string, string] => [key, label, firstText(record, key, other)]) : [];
  const others = othersOf(record);
  const declared =
    type === 'company'
      ? []
      : [...(type === 'contact' ? [] : ['name']), ...on._edtFieldKeys(type)].filter((key) => !others.some(([known]) => known === key));
  const more = [...declared.map((key): [string, string] => [key, firstText(record, key)]), ...others];
  return [
    ...usual,
    ...more.filter(([key]) => !on._zvFieldLocked(key)).map(([key, value]): [string, string, string] => [key, labelOf(key), value]),
  ];
}

function cell([key, label, value]: [string, string, string]): Html {
  const more = { 'data-fk': key };
  if (key !== 'companyDescription') return field({ label, value, more });
  const write = button({ label: 'AI fill', icon: 'sparkle', small: true, press: call('_ddAiDescribe', element) });
  return textArea({ label, value, rows: 4, more: { ...more, id: 'ddDescInput' }, end: write });
}

function editorHtml(type: string, record: Partial<AnyRecord>): Html {
  const kinds = [{ value: '', label: 'Text' }, ...formats.map((format) => ({ value: format, label: labelOf(format) }))];
  return html`${partHead({ title: 'Edit' })}<div class="dd-form editing-when-typed">
    <div id="ddDetailsFields">${editable(type, record).map(cell)}</div>
    ${field({ label: 'New field', more: { id: 'ddNewFieldName', placeholder: 'Its name' } })}
    ${type === 'company' && select({ label: 'Format', choices: kinds, more: { id: 'ddNewFieldFmt' } })}
    <p class="dd-acts">${button({ label: 'Add field', icon: 'plus', small: true, press: call('_ddAddField') })}<span class="grow"></span>
      ${button({ label: 'Save', kind: 'primary', small: true, press: call('_ddDetailsSave', element) })}</p></div>`;
}

/** Adds a line for a field that the record doesn't have yet; its value is stored with the others. */
export function _ddAddField(): void {
  const [name, format, editor] = ['ddNewFieldName', 'ddNewFieldFmt', 'ddDetailsFields'].map((id) => document.getElementById(id));
  const label = (name as HTMLInputElement | null)?.value.trim();
  if (!label || !editor) return;
  const key = label.toLowerCase().replace(/\s/g, '_');
  if (_ddNeverField(key))
    return void showToast({ kind: 'error', title: `The app has a “${label}” of its own`, msg: 'Give the field another name.' });
  const dataType = (format as HTMLSelectElement | null)?.value ?? '';
  const input = dataType === 'currency' || dataType === 'percent' ? dataType : 'number';
  if (dataType) void on._ccRegisterField('company', key, { label, dataType, input, comp: 'field', origin: 'local' });
  editor.insertAdjacentHTML('beforeend', cell([key, [label, dataType].filter(Boolean).join(' · '), '']).text);
  for (const control of [name, format]) if (control) (control as HTMLInputElement).value = '';
  editor.querySelector<HTMLElement>(`[data-fk="${CSS.escape(key)}"]`)?.focus();
}

/** Has the AI write the description; it is stored when the editor is. */
export async function _ddAiDescribe(pressed: HTMLButtonElement): Promise<void> {
  const { companyId = '', record = {} } = _ddState;
  const done = atWork(pressed, '✨ Writing…');
  const answer = await ask(describeCompany, {
    companyId,
    name: firstText(record, 'companyName', 'name'),
    url: firstText(record, 'companyUrl', 'url'),
  });
  done();
  const box = document.querySelector<HTMLTextAreaElement>('#ddDescInput');
  if (!answer.ok || !answer.description) {
    const why = answer.ok ? '' : answer.error;
    return void showToast({ kind: 'error', title: why === noServer ? 'AI fill failed' : why || 'Could not generate a description' });
  }
  if (!box || companyId !== _ddState.companyId) return;
  box.value = answer.description;
  const source = answer.fetched ? '' : ' (site unreachable — from general knowledge)';
  showToast({ kind: 'success', title: 'Description written', msg: `Click Save to keep it.${source}` });
}

/** Saves what was changed in the editor. */
export async function _ddDetailsSave(pressed: HTMLButtonElement): Promise<void> {
  const { entityType: type, companyId: id = '' } = _ddState;
  await saveEditor(pressed, { editorId: 'ddDetailsFields', attribute: 'data-fk', type, id }, (stored) => {
    const row = _ddState.companies.find((one) => one.id === id);
    const name = firstText(stored, 'companyName', 'name');
    if (row && name) row.name = name;
    showCompanies();
    if (_ddState.companyId !== id) return;
    _ddState.record = stored;
    _ddRenderHeader();
    drawContent('details', _ddDetailsView(stored));
    fill('ddCol4', editorHtml(type, stored));
  });
}

export const details: DeepDiveSection = {
  key: 'details',
  label: 'Details',
  cards: ['entity_details', 'company_details', 'contact_details'],
  tools: () => [button({ label: 'Edit / open record ↗', small: true, kind: 'line', press: call('_ddOpenRecord') })],
  load:
    async ({ type, record }) =>
    () => {
      // What is being written stays, while an enrichment fills other fields.
      if (!document.querySelector('#ddCol4 .editing')) fill('ddCol4', editorHtml(type, record));
      return _ddDetailsView(record);
    },
};
