import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { CardDesign } from '#records/shared/card-design.ts';
import { _recKey } from '#records/shared/cell-value.ts';
import type { Fields } from '#records/shared/first-text.ts';
import { statCell } from '../band/stats.ts';
import { _edtFieldType } from '../fields/field-type.ts';
import { _edtRenderFieldVal, editMarks } from '../fields/field-value.ts';
import { _edtHumanize } from '../fields/humanize.ts';
import { _edtRefWith } from '../ref-context.ts';
import { coreFields, coreLabel, coreValue, isCoreType } from './core-types.ts';
import { splitFields } from './extra-fields.ts';
import { _zvFieldLocked } from './system-field.ts';

export interface CoreDrawing {
  /** The stats, one by one and as the row they stand in. */
  hero: Html[];
  heroStrip: Html | '';
  /** The rest of the card. */
  body: Html;
}

/** A moment reads as a day and a time, not as a state. */
function typeOf(key: string, value: unknown, recordType: string): string {
  const type = _edtFieldType(key, value, recordType);
  return type !== 'date' && /^\d{4}-\d\d-\d\dT\d\d:\d\d/.test(String(value ?? '')) ? 'text' : type;
}

function group(label: string, content: Html[]): Html {
  return html`${label && html`<h3>${label}</h3>`}<dl class="facts">${content}</dl>`;
}

/** Blank fields by name alone, each to be filled in where it stands. */
function notFilled(keys: string[], recordType: string): Html | '' {
  const one = (key: string): Html => {
    const type = typeOf(key, '', recordType);
    if (_zvFieldLocked(key)) return html`<span${attributes({ 'data-fk': key, 'data-ftype': type, 'data-fraw': '', 'data-flocked': '1' })}>${_edtHumanize(key)}</span>`;
    return html`<span${attributes({ ...editMarks(key, '', type), title: 'Click to fill in' })}><button type="button">${_edtHumanize(key)}</button></span>`;
  };
  return keys.length ? html`<p class="blank-fields"><b>Not filled in</b> ${keys.map(one)}</p>` : '';
}

interface Pool {
  type: string;
  view: Fields;
  keys: string[];
}

function lines({ type, view }: Pool, keys: string[]): Html[] {
  return keys.filter((key) => String(view[key] ?? '') !== '').map((key) => _edtRenderFieldVal(key, view[key], typeOf(key, view[key], type)));
}

function plainBody(pool: Pool, keys: string[]): Html {
  const filled = lines(pool, keys);
  const blank = keys.filter((key) => String(pool.view[key] ?? '') === '');
  return html`${filled.length > 0 && group('Additional fields', filled)}${notFilled(blank, pool.type)}`;
}

function designedBody(pool: Pool, keys: string[], { groups }: CardDesign): Html {
  const placed = groups.map(({ label, fields }) => ({ label, keys: fields.flatMap(([key]) => keys.find((one) => one.toLowerCase() === key.toLowerCase()) ?? []) }));
  const seen = new Set(placed.flatMap((one) => one.keys));
  const written = placed.map((one) => ({ label: one.label, content: lines(pool, one.keys) })).filter(({ content }) => content.length);
  return html`<div data-zvcore="${pool.type}">${written.map(({ label, content }) => group(label, content))}${plainBody(pool, keys.filter((key) => !seen.has(key)))}</div>`;
}

function draw(type: string, record: Fields): CoreDrawing {
  const { shown, system } = splitFields(type, record);
  const design = on._zvCoreCardL?.[type];
  const placed = new Set([...(design?.hero ?? []), ...(design?.groups ?? []).flatMap(({ fields }) => fields.map(([key]) => key))].map((key) => key.toLowerCase()));
  const core = coreFields(type).filter(({ key }) => placed.has(key.toLowerCase()));
  const view = { ...record, ...Object.fromEntries(core.map((field) => [field.key, coreValue(record, field)])) };
  const keys = [...shown, ...core.map(({ key }) => key)];
  const hero = (design?.hero ?? []).flatMap((key) => keys.find((one) => one.toLowerCase() === key.toLowerCase()) ?? []);
  const cells = hero.flatMap((key) => statCell({ key, type: typeOf(key, view[key], type) }, view[key]) || []);
  const rest = keys.filter((key) => !hero.includes(key));
  const pool = { type, view, keys };
  const kept = lines(pool, system);
  return {
    hero: cells,
    heroStrip: cells.length ? html`<dl class="slim" data-cl-stats="1">${cells}</dl>` : '',
    body: html`${design ? designedBody(pool, rest, design) : plainBody(pool, rest)}
      ${kept.length > 0 && html`<details class="kept-fields"><summary>Kept by the app</summary><dl class="facts">${kept}</dl></details>`}`,
  };
}

/** The lower half of a built-in record's card: its other fields, as they were designed. Nothing for other types. */
export function _zvCoreDesign(type: string, record: Fields | null | undefined): CoreDrawing | null {
  if (!isCoreType(type)) return null;
  try {
    return _edtRefWith(record ?? {}, type, () => draw(type, record ?? {}));
  } catch (error) {
    console.warn(`[core-design] ${type}: ${error instanceof Error ? error.message : String(error)}`);
    return null;
  }
}

/** What the card designer must know of a built-in type. */
export interface CoreDefinition {
  core: true;
  label: string;
  labelSingular: string;
  fields: string[];
  fieldTypes: object;
  cardLayout: CardDesign | undefined;
  /** What a first design begins with. */
  starterLayout: CardDesign;
  coreKeys: string[];
  coreVal(record: Fields, key: string): unknown;
}

function starter(fields: string[]): CardDesign {
  const groups = fields.length ? [{ label: 'Details', fields: fields.map((key): [string, number] => [key, 4]) }] : [];
  return { v: 1, theme: 'record', accent: '', density: 'comfortable', groupStyle: 'ruled', band: 'full', headMap: 'on', hero: [], groups };
}

export function _zvCoreDesignDef(type: string): CoreDefinition | null {
  if (!isCoreType(type)) return null;
  const open = on._entityDetailState;
  const record = open?.type === type ? open.record : {};
  const { shown } = splitFields(type, record);
  const cardLayout = on._zvCoreCardL?.[type];
  const core = coreFields(type).map(({ key }) => key);
  const designed = [...(cardLayout?.hero ?? []), ...(cardLayout?.groups ?? []).flatMap(({ fields }) => fields.map(([key]) => key))];
  const known = new Set([...core, ...shown].map((key) => key.toLowerCase()));
  // A record that lacks a designed field must not cost it its place.
  const fields = [...core, ...shown, ...designed.filter((key) => !known.has(key.toLowerCase()) && known.add(key.toLowerCase()))];
  const label = coreLabel(type);
  return {
    core: true,
    label,
    labelSingular: label,
    fields,
    fieldTypes: {},
    cardLayout,
    starterLayout: starter(shown),
    coreKeys: core,
    coreVal: (of, key) => coreValue(of, coreFields(type).find((field) => field.key === _recKey({ [key]: 1 }, field.key)) ?? { key, label: key }),
  };
}
