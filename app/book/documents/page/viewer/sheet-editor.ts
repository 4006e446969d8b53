import { ask } from '#core/page/ask.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { saveSheet, type Grid, type SheetView } from '../../shared/document.ts';
import type { Source } from './source.ts';
import { saving, showAgain } from './text-editor.ts';

/** A cell's text can be typed over, unless a formula fills it. */
function cell(text: string, row: number, column: number, fixed: boolean): Html {
  const figure = /^-?[\d.,\s%$€£]+$/.test(text) && 'num';
  const own = fixed ? { title: text } : { 'data-r': row, 'data-c': column, contenteditable: 'plaintext-only' };
  return html`<td${attributes({ class: figure, ...own })}>${text}</td>`;
}

function tabs({ turnTo }: Source, { sheets, sheet }: SheetView): Html | false {
  const one = (name: string, at: number): Html => button({ label: name, small: true, on: at === sheet, press: turnTo(at) });
  return sheets.length > 1 && html`<nav>${sheets.map(one)}</nav>`;
}

/** A sheet as a table; that of a workbook that is filed can be written on, with an empty row for more. */
export function sheetTable(source: Source, view: SheetView): { body: Html; actions?: Html } {
  const { rows, total, sheet, formulas } = view;
  const { docId } = source;
  const isOpen = docId !== undefined && formulas !== undefined;
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const filled = new Set(formulas);
  const lines = isOpen && rows.length === total ? [...rows, []] : rows;
  const draw = (row: string[], at: number): Html =>
    html`<tr>
      <th scope="row">${at + 1}</th>
      ${Array.from({ length: columns }, (_, column) => cell(row[column] ?? '', at, column, !isOpen || filled.has(`${at},${column}`)))}
    </tr>`;
  const notes = [
    rows.length < total && `The first ${rows.length} of ${total.toLocaleString()} rows.`,
    isOpen && formulas.length > 0 && 'Cells with a formula are worked out when a spreadsheet program opens the file.',
  ].filter(Boolean);
  const typed = call('_zvSheetTyped', event);
  const body = html`${tabs(source, view)}
    <div class="doc-sheet"><table${attributes({ id: 'zvSheetTbl', onfocusin: typed, onkeydown: typed, oninput: typed })}>${lines.map(draw)}</table></div>
    ${notes.length > 0 && html`<p class="muted sm">${notes.join(' ')}</p>`}`;
  return isOpen
    ? { body, actions: button({ label: 'Save to .xlsx', small: true, press: call('_zvSheetEditSave', docId, sheet, element) }) }
    : { body };
}

/** A cell that is entered is typed over, as in any spreadsheet; Enter goes to the one below. */
export function _zvSheetTyped(happened: Event): void {
  const cell = happened.target as HTMLElement;
  if (happened.type === 'focusin') {
    cell.dataset['was'] ??= cell.innerText;
    getSelection()?.selectAllChildren(cell);
  } else if (happened.type === 'input') {
    cell.dataset['typed'] = '';
    // What is typed stays in hand while other windows change records.
    cell.closest('.doc-pane')?.classList.add('editing');
  } else if ((happened as KeyboardEvent).key === 'Enter') {
    happened.preventDefault();
    const row = Number(cell.dataset['r']) + ((happened as KeyboardEvent).shiftKey ? -1 : 1);
    cell.closest('table')?.querySelector<HTMLElement>(`[data-r="${row}"][data-c="${cell.dataset['c']}"]`)?.focus();
  }
}

const day = /^\d{4}-\d\d-\d\d$/;
const number = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/;
const share = /^-?\d+(?:\.\d+)?%$/;

/** What is typed where a number, a share or a day stood, or below one, is one too, as `$1,300`, `7,5 %` and `2/15/2027`: sums leave texts out. */
function asInFile(text: string, was: string, above: string): string {
  const like = was || above;
  if (day.test(like)) return readDay(text) || text;
  const isShare = share.test(like);
  const amount = (isShare || number.test(like)) && !/\p{L}/u.test(text) ? readAmount(isShare ? text.replace('%', '') : text) : undefined;
  return amount === undefined ? text : `${amount}${isShare ? '%' : ''}`;
}

/** The texts of the cells that were typed into, at their places: the others may have changed in the file. */
function gridOf(table: HTMLElement): Grid {
  const grid: Grid = [];
  for (const shown of table.querySelectorAll<HTMLElement>('[data-typed]')) {
    const [row, column] = [Number(shown.dataset['r']), Number(shown.dataset['c'])];
    const above = grid[row - 1]?.[column] ?? table.querySelector<HTMLElement>(`[data-r="${row - 1}"][data-c="${column}"]`)?.innerText;
    (grid[row] ??= [])[column] = asInFile(shown.innerText.replace(/\n$/, ''), shown.dataset['was'] ?? '', above ?? '');
  }
  return grid;
}

export async function _zvSheetEditSave(docId: string, sheetIdx: number, control: HTMLButtonElement): Promise<void> {
  const table = (control.closest('.doc-pane') ?? document).querySelector<HTMLElement>('#zvSheetTbl');
  if (!table) return;
  const release = saving(control);
  const answer = await ask(saveSheet, { id: docId, sheet: sheetIdx, grid: gridOf(table) });
  if (answer.ok) {
    on.showToast({
      kind: 'success',
      title: 'Spreadsheet saved',
      msg: `Sheet “${answer.sheet}” written back into the .xlsx — download or share hands out the edited file.`,
    });
    return showAgain(control, docId, sheetIdx);
  }
  on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error || 'save failed' });
  release();
}
