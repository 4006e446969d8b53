import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { cardTexts, saveCardText } from '../../shared/custom-card.ts';
import { _ccTableParse } from '../../shared/formula.ts';
import { openRecord } from './registry.ts';
import { _ccTableEditorMount, _ccTbState, forgetTable } from './table-editor.ts';
import { _ccTableViewHtml } from './table-view.ts';

function viewOf(text: string): Html {
  const table = _ccTableParse(text);
  return table ? _ccTableViewHtml(table) : text ? html`<p class="cc-text">${text}</p>` : html`<p class="muted"><i>Empty</i></p>`;
}

/** What is being written on a card, and the text on which it was begun. */
interface Draft {
  before: string;
  text: string;
}
/** Drafts by record and card: whoever leaves the record finds theirs when they edit again. */
const drafts = new Map<string, Draft>();
const keyOf = (recordId: string | undefined, cardId: string | undefined): string => `${recordId} ${cardId}`;
/** The text on which each open editor was begun. */
const begunOn = new WeakMap<Element, string>();
const keyAround = (card: HTMLElement): string => keyOf(on._entityDetailState?.id, card.dataset['edkey']);

/** A text card: its text or table, and the editor that takes its place. */
export function textCard(cardId: string, type: string, record: AnyRecord): Html {
  const text = cardTexts(record)[cardId] ?? '';
  const save = button({ label: 'Save', small: true, kind: 'line', press: call('_ccEditSave', element, cardId, type, record.id) });
  const waits =
    drafts.has(keyOf(record.id, cardId)) && html`<p class="muted cc-waits">A change is not saved yet: it waits in the editor.</p>`;
  return html`<div class="cc-view">${viewOf(text)}${waits}</div>
    <div class="cc-edit" hidden><textarea class="cc-ta" rows="5" aria-label="Text">${text}</textarea>
      <div class="acts">${save}${button({ label: 'Cancel', small: true, press: call('_ccEditClose', element) })}</div></div>`;
}

const partsOf = (card: Element) => ({
  view: card.querySelector<HTMLElement>('.cc-view'),
  editor: card.querySelector<HTMLElement>('.cc-edit'),
  area: card.querySelector<HTMLTextAreaElement>('.cc-ta'),
});

/** What stands in a card's editor, as it is stored. */
function textIn(card: Element): string {
  const table = _ccTbState(card)?.table;
  return table ? JSON.stringify({ table }) : (partsOf(card).area?.value ?? '');
}

export function _ccEditOpen(control: Element, _cardId?: string, _type?: string, _id?: string): void {
  const card = control.closest<HTMLElement>('.card');
  if (!card) return;
  const { view, editor, area } = partsOf(card);
  if (!editor || !area || !editor.hidden) return;
  if (view) view.hidden = true;
  editor.hidden = false;
  // News of the record waits while the card is written on.
  editor.classList.add('editing');
  const draft = drafts.get(keyAround(card));
  if (draft) area.value = draft.text;
  showEditor(card, editor, area);
  const begun = draft ? undefined : textIn(card);
  const stored = cardTexts(on._entityDetailState?.record ?? { id: '' })[card.dataset['edkey'] ?? ''] ?? '';
  const before = draft?.before ?? stored;
  begunOn.set(card, before);
  const note = (): void => {
    const text = textIn(card);
    if (!editor.hidden && text !== begun) drafts.set(keyAround(card), { before, text });
  };
  Object.assign(editor, { oninput: note, onchange: note, onclick: note });
}

function showEditor(card: HTMLElement, editor: HTMLElement, area: HTMLTextAreaElement): void {
  const table = _ccTableParse(area.value);
  if (table) return _ccTableEditorMount(card, table);
  const tip = 'Turn this card into a computed table — columns can carry formulas (qty * price), totals compute automatically';
  const convert = button({ label: '⊞ Convert to table', small: true, press: call('_ccConvertToTable', element), more: { title: tip } });
  if (!editor.querySelector('.cc-tblbar')) editor.insertAdjacentHTML('afterbegin', html`<div class="cc-tblbar">${convert}</div>`.text);
  area.focus();
  area.setSelectionRange(area.value.length, area.value.length);
}

/** Leaves the editor; what was typed is given up. */
export function _ccEditClose(control: Element): void {
  const card = control.closest<HTMLElement>('.card');
  if (!card) return;
  const { view, editor, area } = partsOf(card);
  drafts.delete(keyAround(card));
  forgetTable(card);
  if (area) Object.assign(area, { value: area.defaultValue, hidden: false });
  if (editor) editor.hidden = true;
  editor?.classList.remove('editing');
  view?.querySelector('.cc-waits')?.remove();
  if (view) view.hidden = false;
}

/** Stores the card's text on the record; the editor stays open when that fails, or when the user keeps what others wrote meanwhile. */
export async function _ccEditSave(control: Element, cardId: string, entityType: string, entityId: string): Promise<void> {
  const card = control.closest<HTMLElement>('.card');
  if (!card) return;
  const { view, editor, area } = partsOf(card);
  const text = textIn(card);
  if (area) area.value = text;
  const edit = { entityType: entityType as TableName, entityId, cardId, text };
  let answer = await ask(saveCardText, { ...edit, before: begunOn.get(card) });
  const { now } = answer as { now?: string };
  if (!answer.ok && now !== undefined) {
    const theirs = _ccTableParse(now) ? 'It holds a table now.' : now.slice(0, 600) || 'It is empty now.';
    if (!(await showConfirm(answer.error, [theirs, 'Put yours in its place?'], 'Replace it'))) return;
    answer = await ask(saveCardText, edit);
  }
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Could not save' });
  drafts.delete(keyOf(entityId, cardId));
  const open = openRecord(entityType, entityId);
  if (open) open.record['_cc'] = { ...cardTexts(open.record), [cardId]: text };
  if (!card.isConnected) return;
  if (!view || !editor || !area) return void on._entityDetailRefresh();
  area.defaultValue = text;
  view.innerHTML = viewOf(text).text;
  _ccEditClose(control);
}
