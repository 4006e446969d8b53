import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { offerBack } from '#core/page/way-back.ts';
import { writeFormula } from '../../shared/custom-card.ts';
import { _ccKeyFor, dropColumn, relabel, typedFormula, workedOutWith, type Table } from '../../shared/formula.ts';

type CardElement = HTMLElement & { _ccTb?: Table };

/** The card around an element, and the table that is being edited in it. */
export function _ccTbState(inside: Element): { card: CardElement; table: Table } | undefined {
  const card = inside.closest<CardElement>('.card');
  return card?._ccTb ? { card, table: card._ccTb } : undefined;
}

export function forgetTable(card: CardElement): void {
  delete card._ccTb;
  card.querySelector('.cc-tbled')?.remove();
}

const starter: Table = {
  cols: [
    { key: 'item', label: 'Item' },
    { key: 'qty', label: 'Qty' },
    { key: 'price', label: 'Price' },
    { key: 'total', label: 'Total', formula: 'qty * price' },
  ],
  rows: [{ item: '', qty: '', price: '' }],
};

/** The text stays beside the first cell, so that nothing that was written is lost. */
export function _ccConvertToTable(control: Element): void {
  const card = control.closest<CardElement>('.card');
  if (!card) return;
  const text = card.querySelector<HTMLTextAreaElement>('.cc-ta')?.value.trim() ?? '';
  const lines = text.split('\n').filter((line) => line.trim());
  _ccTableEditorMount(card, lines.length ? { ...starter, rows: lines.map((item) => ({ item, qty: '', price: '' })) } : starter);
}

export function _ccTableEditorMount(card: CardElement, { cols, rows }: Table): void {
  const editor = card.querySelector('.cc-edit');
  if (!editor) return;
  const area = editor.querySelector<HTMLTextAreaElement>('.cc-ta');
  if (area) area.hidden = true;
  for (const old of editor.querySelectorAll('.cc-tblbar, .cc-tbled')) old.remove();
  card._ccTb = {
    cols: cols.map(({ key, label, formula = '' }) => ({ key, label: label || key, formula })),
    rows: rows.map((row) => ({ ...row })),
  };
  const host = document.createElement('div');
  host.className = 'cc-tbled';
  editor.prepend(host);
  _ccTableEditorRender(card);
}

export function _ccTableEditorRender(card: CardElement): void {
  const [host, table] = [card.querySelector('.cc-tbled'), card._ccTb];
  if (!host || !table) return;
  const { cols, rows } = table;
  const drop = (label: string, what: 'col' | 'row', at: number): Html =>
    iconButton({ label, icon: 'close', small: true, press: call('_ccTbDrop', element, what, at) });
  const head = cols.map(
    ({ label, key, formula }, at) => html`<th>
      <input aria-label="Column" value="${label}" onchange="${call('_ccTbColLbl', element, at)}" />
      <input aria-label="Formula of ${label}" class="num" placeholder="formula" title="Columns are named ${cols.map((one) => one.key).join(', ')}" value="${formula}" onchange="${call('_ccTbFormula', element, at)}" />
      <span class="cc-colacts">${iconButton({ label: `Write the formula of ${label} with AI`, icon: 'sparkle', small: true, press: call('_ccTbAiFx', element, at), more: { title: `Describe how ${key} is worked out` } })}${drop('Remove this column', 'col', at)}</span>
    </th>`,
  );
  const cell = (row: Table['rows'][number], at: number, key: string, formula = ''): Html =>
    formula
      ? html`<td class="muted">ƒ</td>`
      : html`<td><input aria-label="${key}" value="${row[key]}" onchange="${call('_ccTbSet', element, at, key)}" /></td>`;
  const body = rows.map(
    (row, at) =>
      html`<tr>${cols.map(({ key, formula }) => cell(row, at, key, formula))}<td>${drop('Remove this row', 'row', at)}</td></tr>`,
  );
  host.innerHTML = html`<div class="cc-table"><table><thead><tr>${head}<th></th></tr></thead><tbody>${body}</tbody></table></div>
    ${button({ label: '+ Row', small: true, press: call('_ccTbMore', element, 'row') })}${button({ label: '+ Column', small: true, press: call('_ccTbMore', element, 'col') })}`.text;
}

function change(inside: Element, edit: (table: Table) => unknown): void {
  const state = _ccTbState(inside);
  if (!state) return;
  edit(state.table);
  _ccTableEditorRender(state.card);
}

export function _ccTbColLbl(input: HTMLInputElement, index: number): void {
  change(input, (table) => relabel(table, index, input.value));
}

export function _ccTbFormula(input: HTMLInputElement, index: number): void {
  change(input, ({ cols }) => cols[index] && (cols[index].formula = typedFormula(input.value, cols)));
}

export function _ccTbSet(input: HTMLInputElement, index: number, key: string): void {
  const row = _ccTbState(input)?.table.rows[index];
  if (row) row[key] = input.value;
}

function dropRow({ card, table }: { card: CardElement; table: Table }, at: number): void {
  const [entry] = table.rows.splice(at, 1);
  const redrawn = (): void => _ccTableEditorRender(card);
  redrawn();
  const list = (): Table['rows'] | undefined => (card.isConnected && card._ccTb === table ? table.rows : undefined);
  if (entry && Object.values(entry).some(Boolean)) offerBack('Row removed', { list, at, entry, redrawn });
}

export function _ccTbDrop(control: Element, what: 'col' | 'row', index: number): void {
  const state = _ccTbState(control);
  if (!state) return;
  if (what === 'row') return dropRow(state, index);
  const { cols } = state.table;
  const column = cols[index];
  change(control, (table) => dropColumn(table, index));
  if (!column || cols.includes(column)) return;
  const [lacking] = workedOutWith(column.key, cols);
  if (lacking)
    showToast({
      kind: 'warning',
      title: `“${lacking.label || lacking.key}” is worked out with “${column.label || column.key}”`,
      msg: 'Without that column it counts as 0. Change the formula, or press Cancel to keep the column.',
    });
}

export function _ccTbMore(control: Element, what: 'col' | 'row'): void {
  change(control, ({ cols, rows }) =>
    what === 'row' ? rows.push({}) : cols.push({ key: _ccKeyFor('Column', cols), label: 'Column', formula: '' }),
  );
}

/** Has an AI write a column's formula from the user's description. */
export async function _ccTbAiFx(control: HTMLButtonElement, index: number): Promise<void> {
  const state = _ccTbState(control);
  const column = state?.table.cols[index];
  if (!state || !column) return;
  const title = `Describe the calculation for “${column.label || 'this column'}”`;
  const description = await _zvAskP(title, '', { placeholder: 'e.g. quantity times price minus discount', required: true });
  if (!description?.trim()) return;
  const done = atWork(control, '…');
  const cols = state.table.cols.filter((other) => other !== column).map(({ key }) => key);
  const answer = await ask(writeFormula, { description, cols });
  done();
  if (!answer.ok || !answer.formula)
    return void showToast({ kind: 'error', title: 'AI formula failed', msg: answer.ok ? 'no formula' : answer.error });
  column.formula = answer.formula;
  _ccTableEditorRender(state.card);
  showToast({ kind: 'success', title: `Formula: ${answer.formula}` });
}
