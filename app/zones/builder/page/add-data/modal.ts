// Puts data on a company or a contact: typed, or read from a document that fills the same form.
import { ask } from '#core/page/ask.ts';
import { call, element, event, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, openDialog, select, tabs, textArea } from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped, showConfirm } from '#core/page/questions.ts';
import {
  componentKinds,
  deleteComponent,
  listComponents,
  saveComponent,
  type Component,
  type ComponentKind,
} from '#zones/hub/shared/component.ts';
import { _adImportDetect, _adImportMap, dataOf, emptyForms, formsOf, item, metric, type Forms } from '../../shared/add-data.ts';
import { byId, tell } from '../state.ts';
import { scopeLabels, shapeLabels } from './shapes.ts';

interface State extends Forms {
  entityType: 'company' | 'contact';
  entityId: string;
  entityName: string;
  kind: ComponentKind;
  editingId: string;
  list: Component[];
  title: string;
  provider: string;
  scope: string;
  raw: unknown;
}
interface Import {
  text: string;
  name: string;
  err: string;
  note: string;
  shape: ComponentKind | '';
  parsed: unknown;
  mapped?: Partial<Forms> | undefined;
}
const noImport = (): Import => ({ text: '', name: '', err: '', note: '', shape: '', parsed: undefined });
const byHand = 'Manual';

export let _AD: State;
export let _ADI: Import = noImport();
/** The form as it was last saved or opened; what differs from it is typed. */
let untouched = '';

const typedNow = (): string =>
  JSON.stringify([_AD.title, _AD.provider, _AD.scope, _AD.scorecard, _AD.summary, _AD.table, _AD.listing, _ADI.text]);

/** `closed` is called once the dialog is gone, for whoever shows the data. */
export async function open(
  entityType: string,
  entityId: string,
  entityName: string = '',
  editId: string = '',
  closed?: () => unknown,
): Promise<void> {
  const type = entityType === 'contact' ? 'contact' : 'company';
  if (!entityId) return tell('error', 'Add data', `No ${type} selected.`);
  const about = { entityType: type, entityId, entityName } as const;
  _AD = {
    ...about,
    kind: 'scorecard',
    editingId: '',
    list: [],
    title: '',
    provider: byHand,
    scope: 'all',
    raw: undefined,
    ...emptyForms(),
  };
  _ADI = noImport();
  untouched = typedNow();
  closeAddData();
  const dialog = openDialog({
    id: 'addDataModal',
    title: `Add data to ${entityName || `this ${type}`}`,
    width: 620,
    body: html`<div id="adBody"></div>`,
    closed: () => closed?.(),
  });
  const isTyped = (): boolean => typedNow() !== untouched;
  keepsTyped(dialog, isTyped);
  // A press beside it closes it too.
  dialog.setAttribute('closedby', 'any');
  dialog.addEventListener('cancel', (leaving) => {
    if (!isTyped()) return;
    leaving.preventDefault();
    void closeOrAsk(dialog, true);
  });
  _adRender();
  byId('adTitle')?.focus();
  await _adLoadList();
  if (editId) await _adEditExisting(editId);
  else drawHeld();
}

export function closeAddData(): void {
  document.querySelector<HTMLDialogElement>('#addDataModal')?.close();
}

export async function _adLoadList(): Promise<void> {
  const { entityType, entityId } = _AD;
  const answer = await ask(listComponents, { entityType, entityId });
  if (_AD.entityId !== entityId) return;
  if (answer.ok) _AD.list = answer.components;
  else tell('error', 'Could not read what this record holds', answer.error);
}

export async function _adEditExisting(id: string): Promise<void> {
  const found = _AD.list.find((one) => one.id === id);
  if (!found) return;
  if (typedNow() !== untouched && !(await showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard'))) return;
  const { kind = 'scorecard', title, provider, scope, raw } = found;
  Object.assign(_AD, formsOf(found), {
    editingId: id,
    kind,
    title,
    provider: provider || byHand,
    scope: scope || 'all',
    raw: raw ?? undefined,
  });
  untouched = typedNow();
  _adRender();
  document.querySelector('#addDataModal .dialog-body')?.scrollTo({ top: 0 });
}

export async function _adDelete(id: string): Promise<void> {
  const { title = '' } = _AD.list.find((one) => one.id === id) ?? {};
  if (!(await showConfirm(`Delete “${title || 'this data'}”?`, ['Zones that show it lose it at their next publish.'], 'Delete'))) return;
  const answer = await ask(deleteComponent, { id });
  if (!answer.ok) return tell('error', 'Not deleted', answer.error);
  if (_AD.editingId === id) _AD.editingId = '';
  await _adLoadList();
  drawHeld();
}

/** Writes one typed value; its place in the form is given as a path. */
export function _adSet(path: readonly (string | number)[], typed: string): void {
  const holder = path.slice(0, -1).reduce<Record<string | number, unknown>>((from, key) => from[key] as never, _AD as never);
  holder[path.at(-1)!] = typed;
}

export function _adKind(kind: ComponentKind): void {
  _AD.kind = kind;
  _adRender();
}

/** Adds an empty entry to a list of the form, which is written next, or takes one out. */
export function _adList(path: readonly (string | number)[], at: number = -1): void {
  const list = path.reduce<unknown>((from, key) => (from as Record<string | number, unknown>)[key], _AD) as unknown[];
  const isColumns = path.at(-1) === 'columns';
  const blank: Record<string, () => unknown> = {
    scorecard: () => ({ label: '', metrics: [metric()] }),
    metrics: () => metric(),
    listing: item,
    columns: () => '',
    rows: () => _AD.table.columns.map(() => ''),
  };
  // A column goes through every row.
  for (const one of isColumns ? [list, ..._AD.table.rows] : [list]) {
    if (at >= 0) one.splice(at, 1);
    else one.push(blank[String(path.at(-1))]?.());
  }
  _adRender();
  const added = [...path, list.length - 1].join('.');
  if (at < 0) document.querySelector<HTMLElement>(`[data-path="${added}"], [data-path^="${added}."]`)?.focus();
}

type Path = (string | number)[];
const remove = (label: string, path: Path, at: number): Html =>
  iconButton({ label, icon: 'close', small: true, press: call('_adList', path, at) });
const add = (label: string, path: Path): Html => button({ label, icon: 'plus', small: true, press: call('_adList', path) });
const typed = (label: string, path: Path, held: string, more: object = {}): Html =>
  field({ label, value: held, input: call('_adSet', path, value), more: { 'data-path': path.join('.'), ...more } });
const cell = (label: string, path: Path, held: string): Html =>
  html`<input type="text" class="ad-cell" aria-label="${label}" placeholder="${label}" value="${held}" data-path="${path.join('.')}" oninput="${call('_adSet', path, value)}" />`;

const drawn: Readonly<Record<ComponentKind, () => Html>> = {
  scorecard: () =>
    html`${_AD.scorecard.map(({ label, metrics }, group) => {
      const path = ['scorecard', group, 'metrics'];
      const rows = metrics.map(
        (
          one,
          at,
        ) => html`<div class="ad-line">${cell('Name', [...path, at, 'label'], one.label)}${cell('Value', [...path, at, 'value'], one.value)}
        ${cell('Score, 0 to 100', [...path, at, 'score'], one.score)}${cell('Merge field', [...path, at, 'var'], one.var)}${remove('Remove this figure', path, at)}</div>`,
      );
      return html`<fieldset class="ad-group"><legend class="unseen">Group ${group + 1}</legend>
      <div class="ad-line">${cell('Group', ['scorecard', group, 'label'], label)}${remove('Remove this group', ['scorecard'], group)}</div>${rows}${add('Add a figure', path)}</fieldset>`;
    })}${add('Add a group', ['scorecard'])}`,
  summary: () => textArea({ label: 'Text', over: true, rows: 8, value: _AD.summary, input: call('_adSet', ['summary'], value) }),
  table: () => {
    const { columns, rows } = _AD.table;
    const heads = columns.map(
      (name, at) =>
        html`<th><div class="ad-line">${cell(`Column ${at + 1}`, ['table', 'columns', at], name)}${remove(`Remove column ${at + 1}`, ['table', 'columns'], at)}</div></th>`,
    );
    const lines = rows.map(
      (
        row,
        line,
      ) => html`<tr>${columns.map((name, at) => html`<td>${cell(name || `Column ${at + 1}`, ['table', 'rows', line, at], row[at] ?? '')}</td>`)}
        <td>${remove(`Remove row ${line + 1}`, ['table', 'rows'], line)}</td></tr>`,
    );
    return html`<div class="ad-table"><table><thead><tr>${heads}<th></th></tr></thead><tbody>${lines}</tbody></table></div>
      ${add('Add a row', ['table', 'rows'])}${add('Add a column', ['table', 'columns'])}`;
  },
  listing: () =>
    html`${_AD.listing.map((one, at) => {
      const of = (label: string, name: keyof typeof one): Html => typed(label, ['listing', at, name], one[name]);
      return html`<fieldset class="ad-group"><legend class="unseen">Item ${at + 1}</legend>${of('Title', 'title')}${of('Subtitle', 'subtitle')}
      ${of('Picture', 'image')}${of('Link', 'url')}${of('Details', 'meta')}${remove('Remove this item', ['listing'], at)}</fieldset>`;
    })}${add('Add an item', ['listing'])}`,
};

function importResult(): Html {
  const { err, note, mapped } = _ADI;
  return html`${err && html`<p class="late" role="alert">${err}</p>`}${note && html`<p class="hint">${note}</p>`}
    ${mapped && button({ label: 'Use it', kind: 'line', small: true, press: call('_adImportUse') })}`;
}

function importer(): Html {
  const { text, err } = _ADI;
  return html`<details class="ad-import" ${Boolean(text || err) && 'open'} ondragover="${call('_adImportOver', event)}" ondrop="${call('_adImportDrop', event)}">
    <summary>Read it from a JSON document</summary>
    ${textArea({ label: 'Paste it here, or drop a file', over: true, rows: 4, value: text, input: call('_adImportRead', value), more: { id: 'adImportText' } })}
    <div id="adImportResult">${importResult()}</div></details>`;
}

function saved({ id, title, kind, provider }: Component): Html {
  const name = title || shapeLabels[kind];
  return html`<div class="rb-row"><span class="grow cut">${name} <span class="sm muted">${[shapeLabels[kind], provider].filter(Boolean).join(' · ')}</span></span>
    ${iconButton({ label: `Edit ${name}`, icon: 'pencil', small: true, press: call('_adEditExisting', id) })}
    ${iconButton({ label: `Delete ${name}`, icon: 'trash', small: true, press: call('_adDelete', id) })}</div>`;
}

/** Apart from the form, in which somebody may be typing when the list comes. */
function drawHeld(): void {
  const { list, entityType } = _AD;
  const place = byId<HTMLElement>('adHeld');
  if (place) place.innerHTML = list.length ? html`<h3 class="ad-held">On this ${entityType}</h3>${list.map(saved)}`.text : '';
}

export function _adRender(): void {
  const place = byId<HTMLElement>('adBody');
  if (!place) return;
  const { kind, title, provider, scope, entityType } = _AD;
  place.innerHTML = html`${tabs({
    label: 'Shape',
    on: kind,
    tabs: componentKinds.map((key) => ({ key, label: shapeLabels[key] })),
    press: (key) => call('_adKind', key as ComponentKind),
  })}
    ${typed('Title', ['title'], title, { id: 'adTitle' })}${typed('Source', ['provider'], provider)}
    ${select({ label: 'Shown on', value: scope, choices: Object.entries(scopeLabels).map(([key, label]) => ({ value: key, label })), change: call('_adSet', ['scope'], value) })}
    ${drawn[kind]()}${importer()}<p id="adErr" class="late" role="alert"></p>
    <footer>${button({ label: `Save to ${entityType}`, kind: 'primary', press: call('_adSave', element) })}</footer>
    <div id="adHeld"></div>`.text;
  drawHeld();
}

export async function _adSave(pressed: HTMLButtonElement): Promise<void> {
  const fault = byId<HTMLElement>('adErr');
  const { entityType, entityId, kind, title, provider, scope, editingId, raw } = _AD;
  fault?.replaceChildren();
  Object.assign(pressed, { disabled: true, textContent: 'Saving…' });
  const answer = await ask(saveComponent, {
    ...(editingId && { id: editingId }),
    ...(raw !== undefined && { raw }),
    entityType,
    entityId,
    kind,
    title,
    provider,
    scope,
    ...dataOf(kind, _AD),
  });
  Object.assign(pressed, { disabled: false, textContent: `Save to ${entityType}` });
  if (!answer.ok) return fault?.replaceChildren(answer.error || 'Could not save.');
  tell('success', 'Data added', 'It’s now available in the zone’s “From your account” picker.');
  if (_AD.entityId !== entityId) return;
  // What is typed next did not come with the document.
  Object.assign(_AD, {
    [kind]: emptyForms()[kind],
    title: '',
    editingId: '',
    raw: undefined,
    ...(raw !== undefined && { provider: byHand }),
  });
  untouched = typedNow();
  await _adLoadList();
  _adRender();
}

export function _adImportRead(text: string, name: string = ''): void {
  _ADI = { ...noImport(), text, name };
  if (text.trim()) {
    try {
      const parsed: unknown = JSON.parse(text);
      const { shape, note } = _adImportDetect(parsed);
      if (shape) Object.assign(_ADI, { parsed, shape, note, mapped: _adImportMap(parsed, shape) });
      else _ADI.err = note || 'Could not read that.';
    } catch (error) {
      _ADI.err = `That is not valid JSON — ${(error as Error).message.replace(/^JSON\.parse: /, '')}`;
    }
  }
  const [box, result] = [byId<HTMLTextAreaElement>('adImportText'), byId<HTMLElement>('adImportResult')];
  if (!box || !result) return;
  if (box.value !== text) box.value = text;
  result.innerHTML = importResult().text;
}

export function _adImportOver(drag: DragEvent): void {
  drag.preventDefault();
}

export async function _adImportDrop(drop: DragEvent): Promise<void> {
  drop.preventDefault();
  drop.stopPropagation();
  const [file] = drop.dataTransfer?.files ?? [];
  _adImportRead(file ? await file.text() : (drop.dataTransfer?.getData('text/plain') ?? ''), file?.name);
}

export function _adImportUse(): void {
  const { mapped, shape, name, parsed } = _ADI;
  if (!mapped || !shape) return;
  const { scorecard, listing } = mapped;
  Object.assign(
    _AD,
    mapped,
    scorecard?.length === 0 && { scorecard: [{ label: '', metrics: [metric()] }] },
    listing?.length === 0 && { listing: [item()] },
  );
  _AD.title ||=
    name
      .replace(/\.json$/i, '')
      .replace(/[_-]+/g, ' ')
      .trim() || 'Imported data';
  if (!_AD.provider || _AD.provider === byHand) _AD.provider = 'Import';
  Object.assign(_AD, { raw: parsed, kind: shape });
  _ADI = noImport();
  tell('success', `Loaded as a ${shape}`, 'Check it over, then Save.');
  _adRender();
}
