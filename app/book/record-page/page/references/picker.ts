import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field } from '#core/page/kit/field.ts';
import { row } from '#core/page/kit/rows.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { shownPanel } from '#core/page/panels.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { employerAt } from '#book/contacts/shared/employer.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { _refTypesOf, ownIdOf, type RefChange, type RefHit, refSearch, setRef } from '#book/records/shared/ref-routes.ts';
import { singularInSentence, singularLabel } from '#book/records/shared/type-label.ts';
import { fieldLabel } from '../core/core-types.ts';

/** The field whose record is being chosen. */
export interface RefContext {
  entityType: string;
  entityId: string;
  key: string;
  types: string[];
}
export let _REF_CTX: RefContext | null = null;
const dialogId = 'refPicker';
let typedText = '';

export function _refLabelOfType(type: string): string {
  return singularLabel(type, on._edtDef(type));
}

function dialog(): HTMLDialogElement | null {
  return document.querySelector<HTMLDialogElement>(`#${dialogId}[open]`);
}

export function _refClose(): void {
  dialog()?.close();
  _REF_CTX = null;
  records.cancel();
}

/** Opens a search for the record that a field is to point at; it can also be made on the spot. */
export function _refPick(entityType: string, entityId: string, key: string, fieldType: string, seed = ''): void {
  _refClose();
  const types = _refTypesOf(fieldType);
  _REF_CTX = { entityType, entityId, key, types };
  const words = types.map((type) => singularInSentence(type, on._edtDef(type))).join(' or ');
  const opened = openDialog({
    id: dialogId,
    title: fieldLabel(entityType, key),
    width: 460,
    body: html`<p class="muted">Point this at a ${words}.</p>
      ${field({ label: 'Search by name', bare: true, type: 'search', value: seed, input: call('_refSearch', value), more: { placeholder: 'Search by name…', autofocus: true } })}
      <div class="wide found" role="status"></div>`,
    actions: [
      button({ label: 'Unlink', kind: 'danger', press: call('_refClear') }),
      html`<span class="grow"></span>`,
      button({ label: 'Cancel', press: call('_refClose') }),
    ],
    // One that opened in its place is the picker now.
    closed: () => dialog() || (_REF_CTX = null),
  });
  const search = opened.querySelector<HTMLInputElement>('input');
  search?.select();
  search?.addEventListener('keydown', takeFirst);
  if (seed.trim().length >= 2) _refSearch(seed);
}

/** Enter takes the first record that was found; a new one is only made by its own line. */
function takeFirst(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  if (records.answers(typedText)) dialog()?.querySelector<HTMLElement>('.found .can-press:not(.new) > button')?.click();
}

function show(content: Html): void {
  const list = dialog()?.querySelector('.found');
  if (list) list.innerHTML = content.text;
}

function hit({ type, id, name, sub }: RefHit): Html {
  const label = html`<span class="num">${_refLabelOfType(type)}</span>`;
  return row({ title: html`<span class="cut">${name}</span>${label}`, detail: sub ?? '', press: call('_refSet', type, id, name) });
}

function createRow(type: string, text: string): Html {
  return row({
    title: `+ New ${singularInSentence(type, on._edtDef(type))}: ${text}`,
    press: call('_refCreate', type),
    more: { class: 'li can-press new' },
  });
}

const records = typedSearch(
  180,
  (q) => ask(refSearch, { types: _REF_CTX?.types.join(',') ?? '', q }),
  (answer, text) => {
    const found = answer.ok ? answer.results : [];
    show(
      html`${found.length ? found.map(hit) : empty({ text: 'Nothing by that name yet.' })}${_REF_CTX?.types.map((type) => createRow(type, text))}`,
    );
  },
);

/** Searches for what is typed in the open picker. */
export function _refSearch(text: string): void {
  if (!_REF_CTX) return;
  typedText = text.trim();
  records.cancel();
  if (typedText.length < 2) show(empty({ text: 'Type at least two letters.' }));
  else records.search(typedText);
}

/** The form of the record, if it is open, keeps what is typed in it, and shows the new name with what came along, such as an address. */
function showInForm(key: string, before: AnyRecord, record: AnyRecord): void {
  const shown = document.querySelector(`.form [data-ref="${CSS.escape(key)}"]`);
  if (!shown) return;
  shown.textContent = String(record[key] || 'Choose…');
  for (const input of shown.closest('.form')!.querySelectorAll<HTMLInputElement>('input[name]')) {
    const [was, now] = [before, record].map((one) => String(one[input.name] ?? ''));
    if (now !== was && (now || input.value === was)) input.value = input.defaultValue = now!;
  }
}

/** Changes the field of the open picker; where that fails the picker stays open. */
export async function _refPost(body: Partial<RefChange>): Promise<void> {
  if (!_REF_CTX) return;
  const { entityType, entityId, key } = _REF_CTX;
  const answer = await ask(setRef, { entityType: entityType as TableName, entityId, key, ...body });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not link that', msg: answer.error || 'could not link' });
  _refClose();
  const page = on._entityDetailState;
  // From a list, the field is one of its cells.
  if (page?.type !== entityType || page.id !== entityId || shownPanel() !== 'record') return on._zvDataApply(new Set([entityType]));
  const before = page.record;
  page.record = answer.record ?? before;
  showInForm(key, before, page.record);
  await on._entityDetailRefresh();
}

export function _refSet(refType: string, refId: string, _name?: string): Promise<void> {
  return _refPost({ refType, refId });
}

export function _refClear(): Promise<void> {
  return _refPost({ refType: '', refId: '' });
}

function named(type: string, text: string): Partial<AnyRecord> {
  if (type === 'company') return { name: text, companyName: text };
  if (type !== 'contact' && type !== 'lead') return { name: text };
  if (isFullAddress(text)) return { email: text };
  const { first, last } = splitName(text);
  return { name: text, firstName: first, lastName: last };
}

/** Whoever is made as the contact of a deal works for its account. */
async function belonging(type: string, { entityType, entityId, key }: RefContext): Promise<Partial<AnyRecord>> {
  if (type !== 'contact' || ownIdOf(entityType, key)?.type !== type) return {};
  const answer = await ask(oneRecord, { type: entityType as TableName, id: entityId });
  return answer.ok ? employerAt(entityType, answer.record) : {};
}

/** Makes a record named by the search text and points the field at it; one that is on file already is taken instead. */
export async function _refCreate(type: string): Promise<void> {
  if (!_REF_CTX || !typedText) return;
  const record = { ...named(type, typedText), ...(await belonging(type, _REF_CTX)) };
  const answer = await ask(saveRecord, { type: type as TableName, record: { ...record, ...madeIn(on._zvUiMode(), type, record) } });
  const id = answer.ok ? answer.id : 'dupe' in answer ? answer.dupe.id : '';
  if (!id) return void on.showToast({ kind: 'error', title: 'Could not link that', msg: answer.ok ? 'no id came back' : answer.error });
  await _refPost({ refType: type, refId: id });
}
