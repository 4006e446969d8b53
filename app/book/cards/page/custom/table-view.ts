import { html, type Html } from '#core/page/html.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { _ccFormulaEval, leadingNumber, type Table } from '../../shared/formula.ts';

export function _ccFmtNum(number: number): string {
  return number.toLocaleString('en-US', { maximumFractionDigits: 2 });
}

/** A day, a time or a phone number begins with a number too, but none of them adds up. */
const isNoAmount = (text: string): boolean => readAmount(text) === undefined && /^\s*(?:[\d.]+[-/:]|\d+\.\d+\.)\d/.test(text);

/** A computed table as it is read: formulas worked out, and a total under each column of numbers. */
export function _ccTableViewHtml({ cols, rows }: Table): Html {
  const totals = new Map<string, number>();
  const add = (key: string, value: number): void => void totals.set(key, (totals.get(key) ?? 0) + value);
  const body = rows.map((row) =>
    cols.map(({ key, formula }) => {
      if (formula) {
        const value = _ccFormulaEval(formula, row);
        add(key, value);
        return html`<td class="num">${_ccFmtNum(value)}</td>`;
      }
      const text = String(row[key] ?? '');
      const number = text.trim() && !isNoAmount(text) ? leadingNumber(text) : undefined;
      if (number === undefined) return html`<td>${text}</td>`;
      add(key, number);
      return html`<td class="num">${text}</td>`;
    }),
  );
  const head = cols.map(
    ({ key, label, formula }) =>
      html`<th class="${totals.has(key) ? 'r' : ''}">${label || key}${formula && html` <span title="${formula}">ƒ</span>`}</th>`,
  );
  const total = cols.map(({ key }, at) => {
    const sum = totals.get(key);
    return sum === undefined ? html`<td>${!at && 'Total'}</td>` : html`<td class="num"><b>${_ccFmtNum(sum)}</b></td>`;
  });
  return html`<div class="cc-table"><table><thead><tr>${head}</tr></thead>
    <tbody>${body.map((cells) => html`<tr>${cells}</tr>`)}${totals.size > 0 && html`<tr class="cc-total">${total}</tr>`}</tbody></table></div>`;
}
