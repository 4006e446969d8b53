/** A report from one sentence: what an AI makes of it stands as chips, which can be changed, saved and run again. */
import { ask } from '#core/page/ask.ts';
import { drawInto, formFoot, needed, say, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, figure, openTable, rowsOf, select, textArea, tryAgain } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { headingOfField, holdsFigures, shownValue } from '../../shared/report-document.ts';
import { withoutValue } from '../../shared/report-values.ts';
import {
  aggregates,
  deleteReport,
  describeReport,
  readSpec,
  reportFields,
  runReport,
  savedReports,
  saveReport,
  type ReportSpec,
} from '../../shared/report-spec.ts';

export let _rbSpec: ReportSpec = readSpec({});
let types: { [type: string]: string[] } = {};
let asked = 0;

const operators = {
  eq: 'is',
  ne: 'is not',
  contains: 'contains',
  gt: '>',
  gte: '≥',
  lt: '<',
  lte: '≤',
  empty: 'is empty',
  nonempty: 'is filled',
  in: 'is one of',
  notin: 'is none of',
};
const worths = { count: 'How many', sum: 'Sum of', avg: 'Average of', min: 'Smallest', max: 'Largest' } satisfies Record<
  (typeof aggregates)[number],
  string
>;

export async function openDescribed(place: HTMLElement): Promise<void> {
  place.innerHTML = html`${card({
    title: 'Describe it',
    body: html`<div class="rp-pad">${textArea({ label: 'What do you want to know?', bare: true, rows: 2, more: { id: 'rbPrompt', placeholder: 'Deals over 1,000 by owner' } })}
      ${formFoot('rbStatus', button({ label: 'Build report', kind: 'line', press: call('_rbAi') }))}</div>
      <div id="rbSaved" class="rp-chips" role="group" aria-label="Saved reports"></div>`,
  })}
  ${card({
    title: 'The report',
    actions: html`${button({ label: 'Save', small: true, press: call('_rbSave') })}${button({ label: 'Run', small: true, kind: 'line', press: call('_rbRun') })}`,
    body: html`<div id="rbSpec"></div><div id="rbResult"></div>`,
  })}`.text;
  const answer = await ask(reportFields, {});
  if (!answer.ok) throw new Error(answer.error);
  types = answer.types;
  _rbRenderSpec();
  await Promise.all([_rbLoadSaved(), _rbRun()]);
}

/** The report as it was left, with the fields and saved reports that there are by now. */
export async function reopenDescribed(): Promise<void> {
  const answer = await ask(reportFields, {});
  if (answer.ok) types = answer.types;
  takeTyped();
  _rbRenderSpec();
  await Promise.all([_rbLoadSaved(), _rbRun()]);
}

export async function _rbAi(): Promise<void> {
  const prompt = needed('rbPrompt');
  if (!prompt) return;
  say('rbStatus', 'Asking the AI…');
  const answer = await ask(describeReport, { prompt });
  if (!answer.ok) {
    say('rbStatus', '');
    return void showToast({ kind: 'error', title: 'Could not build the report', msg: answer.error });
  }
  _rbSpec = readSpec(answer.spec);
  _rbRenderSpec();
  say('rbStatus', 'Spec built — edit the chips or Run.', 'ok');
  await _rbRun();
}

export async function _rbSave(): Promise<void> {
  void _rbRun();
  const name = (await _zvAskP('Name this report:', '', { required: true }))?.trim();
  if (!name) return;
  const answer = await ask(saveReport, { record: { name, spec: _rbSpec } });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
  await _rbLoadSaved();
  showToast({ kind: 'success', title: 'Report saved', msg: name });
}

export async function _rbLoadSaved(): Promise<void> {
  const answer = await ask(savedReports, {});
  if (!answer.ok) return;
  const chips = answer.records.slice(0, 12).map(({ id, name = '', spec }) => {
    const chip = _rbChip(name, 'saved report — click to load', async () => {
      await ask(deleteReport, { id });
      await _rbLoadSaved();
    });
    chip.addEventListener('click', () => {
      if (spec) _rbSpec = spec;
      _rbRenderSpec();
      void _rbRun();
    });
    return chip;
  });
  const more = answer.records.length - chips.length;
  document.getElementById('rbSaved')?.replaceChildren(...chips, more > 0 ? `and ${more} older: remove one to see the next` : '');
}

export function _rbChip(label: string, title: string, onRemove?: () => unknown): HTMLElement {
  const chip = Object.assign(document.createElement('span'), { className: 'chip', title });
  const name = Object.assign(document.createElement('button'), { type: 'button', className: 'name', textContent: label });
  chip.append(name);
  if (!onRemove) return chip;
  const remove = Object.assign(document.createElement('button'), { type: 'button', textContent: '×', ariaLabel: `Remove ${label}` });
  remove.addEventListener('click', (press) => {
    press.stopPropagation();
    onRemove();
  });
  chip.append(remove);
  return chip;
}

/** The rows follow each change, or they would stand under a form that says something else. */
function change(next: Partial<ReportSpec>): void {
  _rbSpec = { ..._rbSpec, ...next };
  _rbRenderSpec();
  void _rbRun();
}

/** What the report may name: the fields of its type and of the row's company, and whatever else it names already. */
function fieldsNow(): string[] {
  const { entity, groupBy, agg, sort } = _rbSpec;
  const ofCompany = /^(contact|opportunity|lead)$/.test(entity) ? (types['company'] ?? []).map((name) => `company.${name}`) : [];
  const named = [groupBy, agg.field, sort?.field ?? ''].filter(Boolean);
  return [...new Set([...(types[entity] ?? []), ...ofCompany, ...named])];
}

export function _rbRenderSpec(): void {
  const { entity, fields, filters, groupBy, agg, sort, limit } = _rbSpec;
  const all = fieldsNow().map((value) => ({ value, label: headingOfField(value) }));
  const edit = call('_rbEdit');
  const list = (label: string, id: string, value: string, choices: { value: string; label: string }[], none = ''): Html =>
    select({ label, over: true, value, choices: none ? [{ value: '', label: none }, ...choices] : choices, change: edit, more: { id } });
  drawInto(
    'rbSpec',
    html`<div class="form">
        ${list(
          'Records',
          'rbEntity',
          entity,
          Object.keys(types).map((value) => ({ value, label: pluralLabel(value, on._edtDef(value)) })),
        )}
        ${list('Group by', 'rbGroup', groupBy, all, 'Nothing')}
        ${list(
          'Of each group',
          'rbAgg',
          agg.op,
          aggregates.map((value) => ({ value, label: worths[value] })),
        )}
        ${list('Of the field', 'rbAggField', agg.field, all, 'None')}${list('Sort by', 'rbSort', sort?.field ?? '', all, 'Nothing')}
        ${list('Order', 'rbDir', /^desc/i.test(sort?.dir ?? '') ? 'desc' : 'asc', [
          { value: 'asc', label: 'Smallest or first on top' },
          { value: 'desc', label: 'Largest or last on top' },
        ])}
        ${field({ label: 'Rows at most', over: true, type: 'number', value: limit, change: edit, more: { id: 'rbLimit', min: 1 } })}
        ${list('Add a column', 'rbColumn', '', all, 'Choose a field')}
      </div>
      <div id="rbChips" class="rp-chips"></div>
      <div class="rp-filter">
        ${select({ label: 'Field', bare: true, choices: all, more: { id: 'rbField' } })}
        ${select({ label: 'Test', bare: true, choices: Object.entries(operators).map(([value, label]) => ({ value, label })), more: { id: 'rbOp' } })}
        ${field({ label: 'Value', bare: true, more: { id: 'rbValue', placeholder: 'value' } })}
        ${button({ label: 'Add filter', small: true, press: call('_rbAddFilter') })}
      </div>`,
  );
  const columns = fields.map((name) => {
    const others = fields.filter((one) => one !== name);
    return _rbChip(headingOfField(name), 'column', others.length ? () => change({ fields: others }) : undefined);
  });
  const tests = filters.map((filter) => {
    const { field: name, op = 'eq', value } = filter;
    const words = Object.hasOwn(operators, op) ? operators[op as keyof typeof operators] : op;
    const label = `${headingOfField(name)} ${words} ${op.endsWith('empty') ? '' : String(value ?? '')}`.trim();
    return _rbChip(label, 'filter', () => change({ filters: filters.filter((one) => one !== filter) }));
  });
  document.getElementById('rbChips')?.replaceChildren(...columns, ...tests);
}

/** Takes over what the form's lists and fields say. */
export function _rbEdit(): void {
  const [entity, column, sorted] = [typed('rbEntity'), typed('rbColumn'), typed('rbSort')];
  if (entity !== _rbSpec.entity) return change(readSpec({ entity, fields: types[entity]?.slice(0, 4) }));
  const edit: Partial<ReportSpec> = {
    fields: column && !_rbSpec.fields.includes(column) ? [..._rbSpec.fields, column] : _rbSpec.fields,
    groupBy: typed('rbGroup'),
    agg: { op: typed('rbAgg'), field: typed('rbAggField') },
    sort: sorted ? { field: sorted, dir: typed('rbDir') } : null,
    limit: Math.max(1, Number.parseInt(typed('rbLimit'), 10) || 500),
  };
  takeTyped();
  change(edit);
}

export function _rbAddFilter(): void {
  addFilter();
  void _rbRun();
}

function addFilter(): void {
  const [name, op, value] = [typed('rbField'), typed('rbOp'), typed('rbValue')];
  if (!name) return;
  _rbSpec = { ..._rbSpec, filters: [..._rbSpec.filters, { field: name, op, value }] };
  _rbRenderSpec();
}

/** A filter that is typed and not added yet is meant too. */
function takeTyped(): void {
  if (typed('rbValue') || typed('rbOp').endsWith('empty')) addFilter();
}

export async function _rbRun(): Promise<void> {
  takeTyped();
  const [turn, { fields, groupBy, agg }] = [++asked, _rbSpec];
  const answer = await ask(runReport, { spec: _rbSpec });
  if (turn !== asked) return;
  if (!answer.ok) return drawInto('rbResult', empty({ text: answer.error, action: tryAgain(call('_rbRun')), alert: true }));
  const { rows, groups, total, money } = answer;
  const bars = groups.slice(0, 20).map(({ key, value, count, numbers }) => ({
    label: shownValue(groupBy, key, money),
    value,
    ...(agg.op !== 'count' && {
      sub: counted(count, 'row') + (agg.op === 'avg' ? withoutValue(count - numbers) : ''),
      ...(money.includes(agg.field) && { text: fullMoney(value) }),
    }),
  }));
  drawInto(
    'rbResult',
    html`<div class="rp-lead">${figure(total, 'muted')} ${total === 1 ? 'row' : 'rows'}${rows.length < total && `, the first ${rows.length} shown`}
        ${groupBy && on.zvChart.bars(bars)}${groups.length > 20 && html`<p class="muted">and ${counted(groups.length - 20, 'more group')}</p>`}</div>
      <div class="rp-rows"></div>`,
  );
  const place = document.querySelector<HTMLElement>('#rbResult .rp-rows');
  const columns = fields.map((name) => ({
    key: name,
    label: headingOfField(name),
    width: 140,
    most: 280,
    end: holdsFigures(name, rows, money),
    write: (row: AnyRecord) => shownValue(name, row[name], money),
  }));
  if (place) openTable(place, { label: 'The report', columns, rows: rowsOf(rows), empty: html`No record passes these filters.` });
}
