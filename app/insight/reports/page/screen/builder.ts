/** The form of a data report: its columns, filters and days, and the rows that it finds. */
import { ask, askAgain } from '#core/page/ask.ts';
import { drawInto, formFoot, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import {
  button,
  card,
  empty,
  field,
  figure,
  iconButton,
  openTable,
  placeNote,
  rowsOf,
  select,
  textArea,
  tryAgain,
  wayOf,
} from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { holdsIds } from '#book/records/shared/columns.ts';
import { systemMark } from '#book/records/shared/sheet-files.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { brandKits, type BrandKit } from '../../shared/brand-kit.ts';
import {
  buildReport,
  reportCsv,
  reportMd,
  reportPdf,
  reportSchema,
  reportXlsx,
  runDataReport,
  shareReport,
  type BuiltReport,
  type DataReport,
  type DataReportSpec,
  type ReportForm,
  type ReportType,
} from '../../shared/data-report.ts';
import { dataReportPage, headingOfField, holdsFigures, shownValue } from '../../shared/report-document.ts';
import type { ReportFilter } from '../../shared/report-values.ts';
import { exportActivityReport, isActivityShown, loadActivityReport, shareActivityReport } from './activity.ts';
import { fileName, saveFile, shareIn } from './files.ts';
import { waitIn } from './wait-in.ts';

/** Every field of the chosen type, with those of the records that it names. */
export let _drAllFields: string[] = [];
export let _drSelFields: string[] = [];
export let _drBrandKits: BrandKit[] = [];
/** The last preview. */
export let _drData: DataReport | undefined;
let shownTitle = '';
let types: ReportType[] = [];
let asked = 0;

const find = <Found extends HTMLElement>(id: string): Found | null => document.getElementById(id) as Found | null;
const choiceOf = (value: string): { value: string; label: string } => ({ value, label: headingOfField(value) });

const operators = [
  { value: 'contains', label: 'contains' },
  { value: 'eq', label: 'equals' },
  { value: 'ne', label: 'not equals' },
  { value: 'in', label: 'is one of' },
  { value: 'exists', label: 'exists' },
  { value: 'empty', label: 'is empty' },
  { value: 'gt', label: '>' },
  { value: 'gte', label: '≥' },
  { value: 'lt', label: '<' },
  { value: 'lte', label: '≤' },
];

export async function openBuilder(place: HTMLElement): Promise<void> {
  const load = call('loadDataReportPreview');
  const text = (label: string, id: string): Html => field({ label, over: true, change: load, more: { id } });
  const list = (label: string, id: string, choices: { value: string; label: string }[] = [], change = load): Html =>
    select({ label, over: true, choices, change, more: { id } });
  const days = (label: string, id: string, hint?: string): Html =>
    field({ label, type: 'number', value: 0, hint, change: load, more: { id, min: 0 } });
  const file = (label: string, format: ReportFormat): Html => button({ label, small: true, press: call('_drDownload', format) });
  place.innerHTML = html`${card({
    title: 'Describe it',
    body: html`<div class="rp-pad">${textArea({ label: 'What should the report show?', bare: true, rows: 2, more: { id: 'aiRptPrompt', placeholder: 'Deals that close this quarter, by owner' } })}
      ${formFoot('aiRptStatus', button({ label: 'Build report', kind: 'line', press: call('aiGenerateReport'), more: { id: 'aiRptBtn' } }))}</div>`,
  })}
  ${card({
    title: 'Or put it together',
    body: html`<div class="form">
        ${list('Records', 'drEntity', [], call('_drChooseType'))}${list('Brand kit', 'drBrand')}${text('Title', 'drTitle')}${list('Group by', 'drGroupBy')}
        ${list('Sort by', 'drSortBy')}${list('Order', 'drSortDir', [
          { value: 'asc', label: 'Smallest or first on top' },
          { value: 'desc', label: 'Largest or last on top' },
        ])}
      </div>
      <div id="drFields" class="rp-chips" role="group" aria-label="Columns"></div>
      <div id="drFilters"></div>
      <div class="rp-lead">${button({ label: 'Add a filter', icon: 'plus', small: true, press: call('addDataReportFilter') })}</div>
      <div class="rp-pad">${days('Days ahead', 'drFutureDays')}${days('Days back', 'drDays', ' ')}</div>`,
  })}
  ${card({
    title: 'Preview',
    actions: html`${file('PDF', 'pdf')}${file('CSV', 'csv')}${file('Excel', 'xlsx')}${file('Markdown', 'md')}${button({ label: 'Share', small: true, press: call('shareDataReport') })}`,
    body: html`<p id="drStatus" class="says rp-pad" role="status"></p><div id="drPreview"></div>`,
  })}`.text;
  const answer = await ask(reportSchema, {});
  if (!answer.ok) throw new Error(answer.error);
  types = answer.types;
  drawTypes('company');
  await loadBrandKitsForDropdown();
  await _drChooseType();
}

/** The form as it was left, with the record types, fields and brand kits that there are by now. */
export async function reopenBuilder(): Promise<void> {
  const before = JSON.stringify([types, _drBrandKits]);
  const answer = await ask(reportSchema, {});
  if (answer.ok) types = answer.types;
  const [brand, hadChoice] = [typed('drBrand'), _drBrandKits.length > 0];
  await loadBrandKitsForDropdown();
  // Without a kit, none was no choice.
  if (brand ? _drBrandKits.some(({ id }) => id === brand) : hadChoice) setValue('drBrand', brand);
  if (JSON.stringify([types, _drBrandKits]) !== before) {
    const left = { ..._collectDataReportConfig(), title: typed('drTitle') };
    drawTypes(left.entity);
    fill(left);
  }
  if (!isActivityShown()) await loadDataReportPreview();
}

function drawTypes(chosen: string): void {
  drawOptions(
    'drEntity',
    types.map(({ type, label }) => ({ value: type, label })),
    chosen,
  );
}

function drawOptions(id: string, choices: { value: string; label: string }[], chosen: string): void {
  const options = choices.map(({ value, label }) => html`<option${attributes({ value, selected: value === chosen })}>${label}</option>`);
  drawInto(id, html`${options}`);
}

/** Begins anew for the chosen record type. */
export async function _drChooseType(): Promise<void> {
  setType(typed('drEntity'));
  await loadDataReportPreview();
}

function setType(type: string, fields: readonly string[] = []): void {
  const known = types.find((one) => one.type === type);
  _drAllFields = known ? [...known.fields, ...known.joins.flatMap((join) => join.fields)] : [];
  const chosen = fields.filter((one) => _drAllFields.includes(one));
  _drSelFields = chosen.length ? chosen : _drAllFields.filter((one) => !holdsIds(one)).slice(0, 5);
  for (const id of ['drGroupBy', 'drSortBy']) drawOptions(id, [{ value: '', label: 'Nothing' }, ..._drAllFields.map(choiceOf)], '');
  drawInto('drFilters', html``);
  _drRenderFieldChips();
  _drDateFieldUi(type, known?.dateFields ?? []);
}

export function _drRenderFieldChips(): void {
  _drSelFields = _drSelFields.filter((one) => _drAllFields.includes(one));
  const box = (value: string, checked: boolean): Html => html`<input${attributes({ type: 'checkbox', value, checked, hidden: true })} />`;
  const chip = (one: string, at: number): Html => {
    const isOfCompany = one.startsWith('company.');
    const label = headingOfField(isOfCompany ? one.slice('company.'.length) : one);
    return html`<span class="chip" draggable="true" data-field="${one}">${box(one, true)}${label} ${isOfCompany && html`<small>CO</small>`}
      <button type="button" aria-label="Remove ${label}" aria-description="${placeNote(at, _drSelFields.length)}" onclick="${call('_drToggleField', one, false)}">×</button></span>`;
  };
  const pool = _drAllFields.filter((one) => !_drSelFields.includes(one));
  const offered = [{ value: '', label: '+ field' }, ...pool.map(choiceOf)];
  const picker = select({ label: 'Add a column', bare: true, choices: offered, change: call('_drToggleField', value, true) });
  drawInto('drFields', html`${_drSelFields.map(chip)}${picker}<span hidden>${pool.map((one) => box(one, false))}</span>`);
  const place = find('drFields');
  if (place) _drWireChipDrag(place);
}

export async function _drToggleField(name: string, isOn: boolean): Promise<void> {
  if (!_drAllFields.includes(name)) return;
  const others = _drSelFields.filter((one) => one !== name);
  if (!isOn && !others.length) return void showToast({ kind: 'warning', title: 'A report needs at least one field' });
  _drSelFields = isOn ? [...others, name] : others;
  _drRenderFieldChips();
  await loadDataReportPreview();
}

/** The columns stand in the order of their chips. */
export function _drWireChipDrag(wrap: HTMLElement): void {
  let dragged = '';
  const fieldAt = ({ target }: Event): string => (target as Element).closest<HTMLElement>('[data-field]')?.dataset['field'] ?? '';
  const moveTo = (field: string, place: number): void => {
    if (!field || place < 0 || place >= _drSelFields.length || _drSelFields[place] === field) return;
    _drSelFields = _drSelFields.filter((one) => one !== field).toSpliced(place, 0, field);
    _drRenderFieldChips();
    void loadDataReportPreview();
  };
  wrap.ondragstart = (drag) => {
    dragged = fieldAt(drag);
  };
  wrap.onkeydown = (press) => {
    const [way, field] = [wayOf(press), fieldAt(press)];
    if (!way || !field) return;
    press.preventDefault();
    moveTo(field, _drSelFields.indexOf(field) + way);
    wrap.querySelector<HTMLElement>(`[data-field="${CSS.escape(field)}"] button`)?.focus();
  };
  wrap.ondragover = (drag) => drag.preventDefault();
  wrap.ondrop = (drop) => {
    drop.preventDefault();
    moveTo(dragged, _drSelFields.indexOf(fieldAt(drop)));
  };
}

/** On accounts and people the days limit what is counted; on other records one of their dates chooses the rows. */
export function _drDateFieldUi(entity: string, dateFields: readonly string[]): void {
  const hasChoice = entity !== 'contact' && entity !== 'company' && dateFields.length > 0;
  const before = typed('drDateField');
  if (!find('drDateField')) {
    const own = { label: 'By the date', choices: [], change: call('loadDataReportPreview'), more: { id: 'drDateField' } };
    find('drDays')?.closest('.field')?.insertAdjacentHTML('afterend', select(own).text);
  }
  const control = find<HTMLSelectElement>('drDateField');
  const line = control?.closest<HTMLElement>('.field');
  if (!control || !line) return;
  drawOptions('drDateField', hasChoice ? dateFields.map(choiceOf) : [], dateFields.includes(before) ? before : (dateFields[0] ?? ''));
  line.style.display = hasChoice ? '' : 'none';
  const hint = find('drDays-hint');
  if (hint)
    hint.textContent = hasChoice
      ? 'Only rows whose chosen date is inside the window.'
      : 'Applies to emails sent, replies received & calls booked.';
}

export function addDataReportFilter(name: string = '', filter: ReportFilter = ''): void {
  const load = call('loadDataReportPreview');
  const { op, value } = filter && typeof filter === 'object' ? filter : { op: filter === '' ? 'contains' : 'eq', value: filter };
  const all = [..._drSelFields, ..._drAllFields.filter((one) => !_drSelFields.includes(one))];
  const line = html`<div class="rp-filter">
    ${select({ label: 'Field', bare: true, value: name, choices: all.map(choiceOf), change: load, more: { 'data-part': 'field' } })}
    ${select({ label: 'Test', bare: true, value: op, choices: operators, change: load, more: { 'data-part': 'op' } })}
    ${field({ label: 'Value', bare: true, value: cellText(value), change: load, more: { placeholder: 'value', 'data-part': 'value' } })}
    ${iconButton({ label: 'Remove the filter', icon: 'close', small: true, press: call('_drRemoveFilter', element) })}
  </div>`;
  find('drFilters')?.insertAdjacentHTML('beforeend', line.text);
}

export async function _drRemoveFilter(inside: Element): Promise<void> {
  inside.closest('.rp-filter')?.remove();
  await loadDataReportPreview();
}

function filtersTyped(): ReportForm['filters'] {
  const filters: ReportForm['filters'] = {};
  for (const line of document.querySelectorAll('#drFilters .rp-filter')) {
    const part = (name: string): string => line.querySelector<HTMLInputElement>(`[data-part=${name}]`)?.value ?? '';
    const [name, op, value] = [part('field'), part('op'), part('value')];
    if (op === 'exists' || op === 'empty') filters[name] = { op };
    else if (value) filters[name] = { op, value };
  }
  return filters;
}

type Collected = ReportForm & { days: number; futureDays: number; dateField: string };
export function _collectDataReportConfig(): Collected {
  const entity = typed('drEntity');
  const dateField = find('drDateField');
  const number = (id: string): number => Math.max(0, Number.parseInt(typed(id), 10) || 0);
  return {
    entity,
    brandId: typed('drBrand'),
    title: typed('drTitle') || `${singularLabel(entity, on._edtDef(entity))} Report`,
    groupBy: typed('drGroupBy') || null,
    sortBy: typed('drSortBy') || null,
    sortDir: typed('drSortDir') || 'asc',
    days: number('drDays'),
    futureDays: number('drFutureDays'),
    dateField: dateField?.closest<HTMLElement>('.field')?.style.display === 'none' ? '' : typed('drDateField'),
    fields: [..._drSelFields],
    filters: filtersTyped(),
  };
}

function specOf({ entity, brandId: _brand, title: _title, ...rest }: Collected): DataReportSpec {
  return { entityType: entity, ...rest };
}

/** The latest load. What leaves the page waits for it: a press on Share also ends the typing in a filter, which loads anew. */
let loading: Promise<void> = Promise.resolve();

export function loadDataReportPreview(): Promise<void> {
  return (loading = load());
}

async function load(): Promise<void> {
  const [turn, config] = [++asked, _collectDataReportConfig()];
  waitIn('drPreview');
  const answer = await askAgain(runDataReport, specOf(config));
  if (turn !== asked) return;
  // The very same rows stand there already.
  if (answer === _drData && config.title === shownTitle && document.querySelector('#drPreview .rp-rows')) return;
  // A link or a file that the line tells of holds other rows.
  say('drStatus', '');
  shownTitle = config.title;
  _drData = answer.ok ? answer : undefined;
  if (!answer.ok)
    return drawInto(
      'drPreview',
      empty({ text: `Error loading data: ${answer.error}`, action: tryAgain(call('loadDataReportPreview')), alert: true }),
    );
  const { records, groups, money } = answer;
  const bars = groups.slice(0, 20).map(({ key, count }) => ({ label: shownValue(config.groupBy ?? '', key, money), value: count }));
  drawInto(
    'drPreview',
    html`<div class="rp-lead"><b>${config.title}</b> ${figure(records.length, 'muted')} ${records.length === 1 ? 'row' : 'rows'}
        ${groups.length > 0 && on.zvChart.bars(bars)}${groups.length > 20 && html`<p class="muted">and ${counted(groups.length - 20, 'more group')}</p>`}</div>
      <div class="rp-rows"></div>`,
  );
  const columns = config.fields.map((name) => ({
    key: name,
    label: headingOfField(name),
    width: 140,
    most: 280,
    end: holdsFigures(name, records, money),
    write: (row: (typeof records)[number]) => shownValue(name, row[name], money),
  }));
  const place = document.querySelector<HTMLElement>('#drPreview .rp-rows');
  if (place) openTable(place, { label: config.title, columns, rows: rowsOf(records), empty: html`No record passes these filters.` });
}

/** Fills the form with what an AI made of a sentence; what the record type hasn't is left out. */
function fill({ entity, filters = {}, fields, ...rest }: BuiltReport): void {
  if (entity && types.some(({ type }) => type === entity)) setValue('drEntity', entity);
  setType(typed('drEntity'), fields);
  // What the sentence doesn't ask for was the last report's.
  const { title = '', groupBy, sortBy, sortDir, days = 0, futureDays = 0, dateField, brandId } = rest;
  const whole = {
    drTitle: title,
    drGroupBy: groupBy ?? '',
    drSortBy: sortBy ?? '',
    drSortDir: sortDir || 'asc',
    drDays: days,
    drFutureDays: futureDays,
  };
  for (const [id, value] of Object.entries(whole)) setValue(id, value);
  if (dateField) setValue('drDateField', dateField);
  if (brandId) setValue('drBrand', brandId);
  for (const [name, filter] of Object.entries(filters)) if (_drAllFields.includes(name)) addDataReportFilter(name, filter);
}

export async function aiGenerateReport(): Promise<void> {
  const query = typed('aiRptPrompt');
  if (!query) return say('aiRptStatus', 'Please describe the report you want.', 'late');
  const pressed = find<HTMLButtonElement>('aiRptBtn');
  say('aiRptStatus', 'Interpreting your request...');
  if (pressed) pressed.disabled = true;
  try {
    const answer = await ask(buildReport, { query, brandKits: _drBrandKits.map(({ id, name }) => ({ id, name })) });
    if (!answer.ok) return say('aiRptStatus', `✗ ${answer.error || 'AI error'}`, 'late');
    const { config, explanation } = answer;
    if (config.reportStyle === 'activity') return await loadActivityReport(config, explanation);
    fill(config);
    const { format = 'preview' } = config;
    const suggested = format && format !== 'preview' ? ` Suggested export: ${format.toUpperCase()}` : '';
    say('aiRptStatus', `Report configured! ${explanation}${suggested}`, 'ok');
    await loadDataReportPreview();
  } finally {
    if (pressed) pressed.disabled = false;
  }
}

export async function loadBrandKitsForDropdown(): Promise<void> {
  const answer = await ask(brandKits, {});
  if (!answer.ok) return;
  _drBrandKits = answer.kits;
  const kits = answer.kits.map(({ id, name = '', isDefault }) => ({ value: id, label: isDefault ? `${name} (default)` : name }));
  const usual = answer.kits.find(({ isDefault }) => isDefault)?.id ?? '';
  drawOptions('drBrand', [{ value: '', label: 'Generic (no branding)' }, ...kits], usual);
}

export type ReportFormat = 'pdf' | 'csv' | 'xlsx' | 'md';
const files = { csv: reportCsv, xlsx: reportXlsx, md: reportMd };

export async function _drDownload(format: ReportFormat): Promise<void> {
  if (isActivityShown()) {
    if (format === 'pdf' || format === 'csv') return exportActivityReport(format);
    return say('drStatus', 'This report comes as PDF or CSV.');
  }
  await loading;
  if (!_drData) await loadDataReportPreview();
  if (!_drData) return;
  const config = _collectDataReportConfig();
  const [filename, brand] = [`${fileName(config.title)}.${format}`, _drBrandKits.find(({ id }) => id === config.brandId)];
  say('drStatus', 'Writing the file…');
  const failed =
    format === 'pdf'
      ? await saveFile(reportPdf, { html: dataReportPage({ ...config, ..._drData, brand }), filename }, filename)
      : await saveFile(
          files[format],
          { ...specOf(config), title: config.title, ...(format === 'csv' && { mark: systemMark() }) },
          filename,
        );
  say('drStatus', failed ? `✗ ${failed}` : `✓ ${filename} is in your downloads`, failed ? 'late' : 'ok');
}

export async function shareDataReport(): Promise<void> {
  if (isActivityShown()) return shareActivityReport();
  await loading;
  if (!_drData) await loadDataReportPreview();
  const line = find('drStatus');
  if (!line || !_drData) return;
  const { days: _days, futureDays: _ahead, dateField: _date, ...form } = _collectDataReportConfig();
  await shareIn(line, shareReport, { ...form, records: _drData.records, groups: _drData.groups, money: _drData.money });
}
