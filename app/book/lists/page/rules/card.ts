import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, icon, iconButton, row, select, toggle } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import type { MatchedRecord } from '../../shared/list-rules.ts';
import type { ListCondition, ListRules } from '../../shared/list.ts';
import { _lrCollect } from './collect.ts';
import { _lrState, editRules, type EditedRules, type Evaluation } from './state.ts';

const operators = [
  ['eq', 'is'],
  ['ne', 'is not'],
  ['contains', 'contains'],
  ['ncontains', 'doesn’t contain'],
  ['starts', 'starts with'],
  ['ends', 'ends with'],
  ['empty', 'is empty'],
  ['nempty', 'is filled'],
  ['gt', 'is more than'],
  ['gte', 'is at least'],
  ['lt', 'is less than'],
  ['lte', 'is at most'],
] as const;
const matchesShown = 50;
/** What the stored rules of each list matched when that was last asked. */
const evaluations = new Map<string, Evaluation>();

export interface ListPlaced {
  listId: string;
  listType: string;
}

function typeChoices(): { value: string; label: string }[] {
  const types = ['contact', 'company', 'opportunity', 'lead', ...Object.keys(on._edtDefByType)];
  return [...new Set(types)].map((type) => ({ value: type, label: pluralLabel(type, on._edtDef(type)) }));
}

function conditionRow({ listId, listType }: ListPlaced, { field = '', op = 'eq', value: wanted = '' }: ListCondition, at: number): Html {
  const id = `${listId}_${at}`;
  const fieldBox = {
    id: `lrF_${id}`,
    value: labelOf(field),
    list: `lrFieldsDatalist_${listId}`,
    placeholder: 'Field',
    'aria-label': 'Field',
    autocomplete: 'off',
  };
  const valueBox = {
    id: `lrV_${id}`,
    value: wanted,
    placeholder: 'Value',
    'aria-label': 'Value',
    autocomplete: 'off',
    hidden: op === 'empty' || op === 'nempty',
  };
  const operator = ([key, label]: (typeof operators)[number]): Html =>
    html`<option${attributes({ value: key, selected: key === op })}>${label}</option>`;
  return html`<div class="field condition"><input${attributes(fieldBox)} />
    <select${attributes({ id: `lrO_${id}`, 'aria-label': 'How it is compared', onchange: call('_lrSetOperator', listId, listType) })}>${operators.map(operator)}</select>${icon('down', 's')}
    <input${attributes(valueBox)} />${iconButton({ label: 'Remove this rule', icon: 'close', small: true, press: call('_lrDropRow', listId, listType, at) })}</div>`;
}

function matchRow({ id, name, sub, entityType }: MatchedRecord): Html {
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`<span class="cut">${sub}</span>`,
    press: call('_entityOpenLinked', entityType, id),
  });
}

function matches({ count, matched }: Evaluation): Html {
  if (count === undefined) return html``;
  const rest = count - Math.min(matched.length, matchesShown);
  return html`${matched.slice(0, matchesShown).map(matchRow)}${rest > 0 && html`<p class="hint">and ${rest} more</p>`}`;
}

function writeRules(
  place: ListPlaced,
  { entityType, match, autoGrow, conds }: EditedRules,
  found: Evaluation = { matched: [] },
  status = '',
): Html {
  const { listId, listType } = place;
  const all = [
    { value: 'all', label: 'All of these hold' },
    { value: 'any', label: 'One of these holds' },
  ];
  return html`<div class="form">
      ${select({ label: 'Records', value: entityType, choices: typeChoices(), over: true, change: call('_lrSetType', listId, listType, value) })}
      ${select({ label: 'Match', value: match, choices: all, over: true, change: call('_lrSetMatch', listId, value) })}
    </div>
    <datalist id="lrFieldsDatalist_${listId}"></datalist>
    <div class="conditions">${conds.map((condition, at) => conditionRow(place, condition, at))}
      ${button({ label: 'Add a rule', icon: 'plus', small: true, press: call('_lrAddRow', listId, listType) })}
      ${toggle({ label: 'Add new matches by itself', checked: autoGrow, more: { id: `lrAuto_${listId}` } })}
    </div>
    <div class="acts">${button({ label: 'Sync matches', kind: 'line', small: true, press: call('_lrSync', listId, listType) })}
      ${button({ label: 'Save rules', small: true, press: call('_lrSave', listId, listType) })}
      <span id="lrStatus_${listId}" class="muted" role="status">${status}</span></div>
    ${matches(found)}`;
}

export function rulesHead({ id, type }: CardContext): Html {
  const file = { type: 'file', accept: '.json,application/json', class: 'unseen', onchange: call('_lrImportFile', element) };
  return html`<label class="btn small" title="Takes in a list that a colleague exported">Import<input${attributes(file)} /></label>
    ${button({ label: 'Export', small: true, press: call('_lrExportMenu', event, id, type), more: { 'aria-haspopup': 'menu' } })}`;
}

/** By list, the rules that it had when they were put on the page, as one text. */
const drawnAs = new Map<string, string>();
function asText({ entityType = 'contact', match, autoGrow = false, conditions = [] }: ListRules = {}): string {
  const said = conditions.flatMap(({ field, op = 'eq', value: wanted = '' }) => (field ? [[field, op, String(wanted)]] : []));
  return JSON.stringify([entityType, match === 'any', autoGrow, said]);
}

/** What was typed outlives a redrawing of the page, and another page in between; where nobody typed, what another window saved takes its place. */
function rulesToShow(listId: string, stored: ListRules | undefined): ListRules | undefined {
  const edited = _lrCollect(listId);
  const typed = edited && asText(edited) !== drawnAs.get(listId) ? edited : undefined;
  if (!typed || asText(typed) === asText(stored)) drawnAs.set(listId, asText(stored));
  return typed ?? stored;
}

export function drawRules({ id, type, record, lrFound = { matched: [] } }: CardContext): Html {
  if (record['colFilters'] && !record['rules']) return empty({ text: 'The saved view that it was made from fills this list.' });
  const place = { listId: id, listType: type };
  evaluations.set(id, lrFound);
  const stored = record['rules'] as ListRules | undefined;
  const rules = rulesToShow(id, stored);
  const status = asText(rules) === asText(stored) ? '' : 'Not saved yet';
  return html`<div class="list-rules" id="lrBody_${id}">${writeRules(place, editRules(id, rules), lrFound, status)}</div>`;
}

/** Notes each stroke, for the page may be left before the rules are saved. */
export function noteTyped(listId: string): void {
  document.getElementById(`lrBody_${listId}`)?.addEventListener('input', () => void _lrCollect(listId));
}

/** Draws a list's rules anew, with what they match as far as it is known. */
export function _lrRender(place: ListPlaced, found: Evaluation | undefined = evaluations.get(place.listId)): void {
  const body = document.getElementById(`lrBody_${place.listId}`);
  const state = _lrState[place.listId];
  if (found) evaluations.set(place.listId, found);
  if (body && state) body.innerHTML = writeRules(place, state, found).text;
}
