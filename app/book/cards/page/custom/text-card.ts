import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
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

/** A text card: its text or table, and the editor that takes its place. */
export function textCard(cardId: string, type: string, record: AnyRecord): Html {
  const text = cardTexts(record)[cardId] ?? '';
  const save = button({ label: 'Save', small: true, kind: 'line', press: call('_ccEditSave', element, cardId, type, record.id) });
  return html`<div class="cc-view">${viewOf(text)}</div>
    <div class="cc-edit" hidden><textarea class="cc-ta" rows="5" aria-label="Text">${text}</textarea>
      <div class="acts">${save}${button({ label: 'Cancel', small: true, press: call('_ccEditClose', element) })}</div></div>`;
}

const partsOf = (card: Element) => ({
  view: card.querySelector<HTMLElement>('.cc-view'),
  editor: card.querySelector<HTMLElement>('.cc-edit'),
  area: card.querySelector<HTMLTextAreaElement>('.cc-ta'),
});

export function _ccEditOpen(control: Element, _cardId?: string, _type?: string, _id?: string): void {
  const card = control.closest<HTMLElement>('.card');
  if (!card) return;
  const { view, editor, area } = partsOf(card);
  if (!editor || !area || !editor.hidden) return;
  if (view) view.hidden = true;
  editor.hidden = false;
  const table = _ccTableParse(area.value);
  if (table) return _ccTableEditorMount(card, table);
  const tip = 'Turn this card into a computed table — columns can carry formulas (qty * price), totals compute automatically';
  const convert = button({ label: '⊞ Convert to table', small: true, press: call('_ccConvertToTable', element), more: { title: tip } });
  if (!editor.querySelector('.cc-tblbar')) editor.insertAdjacentHTML('afterbegin', html`<div class="cc-tblbar">${convert}</div>`.text);
  area.focus();
}

/** Leaves the editor; what was typed is given up. */
export function _ccEditClose(control: Element): void {
  const card = control.closest<HTMLElement>('.card');
  if (!card) return;
  const { view, editor, area } = partsOf(card);
  forgetTable(card);
  if (area) Object.assign(area, { value: area.defaultValue, hidden: false });
  if (editor) editor.hidden = true;
  if (view) view.hidden = false;
}

/** Stores the card's text on the record; the editor stays open when that fails. */
export async function _ccEditSave(control: Element, cardId: string, entityType: string, entityId: string): Promise<void> {
  const card = control.closest<HTMLElement>('.card');
  if (!card) return;
  const { view, editor, area } = partsOf(card);
  const table = _ccTbState(control)?.table;
  const text = table ? JSON.stringify({ table }) : (area?.value ?? '');
  if (area) area.value = text;
  const answer = await ask(saveCardText, { entityType: entityType as TableName, entityId, cardId, text });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Could not save' });
  const open = openRecord(entityType, entityId);
  if (open) open.record['_cc'] = { ...cardTexts(open.record), [cardId]: text };
  if (!card.isConnected) return;
  if (!view || !editor || !area) return void on._entityDetailRefresh();
  area.defaultValue = text;
  view.innerHTML = viewOf(text).text;
  _ccEditClose(control);
}
