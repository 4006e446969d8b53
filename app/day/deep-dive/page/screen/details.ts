/** The record's own fields: what they say in the third column, and their editor in the fourth. */
import { needed } from '#core/page/form-lines.ts';
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, facts, field, partHead, select, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { fieldsOf, isProtected, labelOf, SUPERSEDED } from '#book/records/shared/columns.ts';
import { CONTACT_CORE_FIELDS } from '#book/contacts/shared/core-fields.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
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

type Line = [key: string, label: string, value: string];

/** The fields with a place of their own, each under the name by which this record holds it. */
function knownOf(type: string, record: Partial<AnyRecord>): Line[] {
  if (type === 'contact') return CONTACT_CORE_FIELDS.map(({ key, label, or = [] }) => [key, label, firstText(record, key, ...or)]);
  return labelled.map(([key, label, other]) => {
    const isHeld = type === 'company' || firstText(record, key) !== '';
    return [isHeld ? key : other, label, firstText(record, key, other)];
  });
}

const ofPerson = new Set([...CONTACT_CORE_FIELDS.flatMap(({ key, or = [] }) => [key, ...or]), ...(fieldsOf(SUPERSEDED, 'contact') ?? [])]);

/** The record's other fields that say something. */
function othersOf(type: string, record: Partial<AnyRecord>): Line[] {
  const known = knownOf(type, record);
  return Object.entries(record).flatMap(([key, value]): Line[] => {
    // An account's manager is its owner under an older name.
    const isTwice = key === 'nam' && value === record['accountOwner'];
    const isKnown = (type === 'contact' ? ofPerson : labelledKeys).has(key) || /^(?:_|company)/i.test(key);
    const text = typeof value === 'object' ? '' : String(value ?? '');
    if (isTwice || isKnown || !text.trim() || text.startsWith('data:')) return [];
    if (_ddNeverField(key) || on.isSystemField(type, key, record)) return [];
    const label = labelOf(key);
    return known.some(([, other, same]) => other === label && same === text) ? [] : [[key, label, text]];
  });
}

/** Lines in the order in which their type declares them; what it doesn't know comes last. */
function inOrderOf(type: string, lines: readonly Line[]): Line[] {
  const declared = on._edtDef(type)?.fields ?? [];
  const placeOf = ([key]: Line): number => (declared.includes(key) ? declared.indexOf(key) : declared.length);
  return lines.toSorted((a, b) => placeOf(a) - placeOf(b));
}

export function _ddDetailsView(record: Partial<AnyRecord>): Html {
  const { entityType: type } = _ddState;
  const known = knownOf(type, record).flatMap(([key, label, text]): [string, string][] => {
    const shown = key === 'companyRevenue' && Number(text) ? fullMoney(Number(text)) : text;
    return text ? [[label, shown]] : [];
  });
  const others = inOrderOf(type, othersOf(type, record)).map(([key, label]): [string, string] => {
    return [label, on._ccReadable(key, record[key], on._fmKindOf(type, key) ?? on._fieldDefsCache[`${type}:${key}`]?.dataType)];
  });
  const all = [...known, ...others];
  const none = empty({ text: 'No details — edit in the next column.' });
  return html`${partHead({ title: 'Details' })}<div class="dd-facts">${all.length ? facts(all) : none}</div>`;
}

const formats = ['currency', 'percent', 'number', 'date', 'phone', 'email', 'url'];

/** The fields that the editor offers: the usual ones, what else the record holds, and what its type declares. */
function editable(type: string, record: Partial<AnyRecord>): Line[] {
  const [known, others] = [knownOf(type, record), othersOf(type, record)];
  // A person's account is chosen on their page.
  if (type === 'company' || type === 'contact') return [...known.filter(([key]) => key !== 'company'), ...others];
  const declared = ['name', ...on._edtFieldKeys(type)].map((key): Line => [key, labelOf(key), firstText(record, key)]);
  const isNew = ([key, label, value]: Line): boolean => value !== '' && !declared.some((one) => one[0] === key || one[1] === label);
  return [...declared, ...[...known, ...others].filter(isNew)].filter(([key]) => !on._zvFieldLocked(key));
}

function cell([key, label, value]: Line): Html {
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
  const label = needed('ddNewFieldName');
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
  // It is as good as typed: it stays, and leaving asks.
  box.dispatchEvent(new Event('input', { bubbles: true }));
  const source = answer.fetched ? '' : ' (site unreachable — from general knowledge)';
  showToast({ kind: 'success', title: 'Description written', msg: `Click Save to keep it.${source}` });
}

/** Saves what was changed in the editor. */
export async function _ddDetailsSave(pressed: HTMLButtonElement): Promise<void> {
  const { entityType: type, companyId: id = '' } = _ddState;
  await saveEditor(pressed, { editorId: 'ddDetailsFields', attribute: 'data-fk', type, id }, (stored) => {
    const row = _ddState.companies.find((one) => one.id === id);
    const name = displayName(type, stored);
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
  load: async ({ type, record }) => {
    // Fields that the user added say what they hold.
    if (!Object.keys(on._fieldDefsCache).length) await on._ccAvailableFields(type, null);
    return () => {
      // What is being written stays, while an enrichment fills other fields.
      if (!document.querySelector('#ddCol4 .editing')) fill('ddCol4', editorHtml(type, record));
      return _ddDetailsView(record);
    };
  },
};
