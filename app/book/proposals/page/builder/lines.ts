/** The table of a quote's lines: what each is, and when in the contract it applies. */
import { ask, noServer } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, event, value } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { type Choice, iconButton } from '#core/page/kit.ts';
import { offerBack } from '#core/page/way-back.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import {
  addProductTier,
  type Basis,
  longestTierName,
  MAX_MONTHS,
  type SheetProduct,
  tierNamed,
  type TypedLine,
} from '../../shared/proposal.ts';
import { cents, hasMonths, periodLabel, spanOf } from '../../shared/totals.ts';
import { _ppPreview } from './preview.ts';
import { _PP, tell } from './state.ts';

const lastYear = MAX_MONTHS / 12;
const bases: { readonly [Per in Basis]: string } = { month: 'per month', year: 'per year', period: 'for the whole period' };
type TypedField = 'name' | 'tier' | 'unit' | 'note' | 'qty' | 'unitPrice' | 'discountPct';

export function newLine(product?: SheetProduct): TypedLine {
  return {
    productId: product?.id ?? '',
    name: product?.name ?? '',
    tier: '',
    unit: '',
    note: '',
    qty: 1,
    unitPrice: '',
    discountPct: '',
    year: 0,
  };
}

const productNamed = (name: string): SheetProduct | undefined =>
  _PP?.data.products.find((product) => comparable(product.name) === comparable(name));
const productOf = ({ productId, name }: TypedLine): SheetProduct | undefined =>
  productId ? _PP?.data.products.find(({ id }) => id === productId) : productNamed(name);
const linesOfItem = ({ name }: TypedLine): TypedLine[] => _PP?.lines.filter((line) => line.name === name) ?? [];

/** The month after the last one that these lines cover; a line for every year covers none of its own. */
function monthAfter(lines: readonly TypedLine[]): number {
  return Math.min(MAX_MONTHS, Math.max(1, ...lines.map(spanOf).map(({ start, months = 0 }) => start + months)));
}

const shortLabel = ({ startMonth = 1, months = 1 }: TypedLine): string =>
  months > 1 ? `M${startMonth}–${startMonth + months - 1}` : `M${startMonth}`;
const longLabel = ({ startMonth = 1, months = 1 }: TypedLine): string => periodLabel(startMonth, months);

/** A saved price reads as one: 99.90, and not 99.9. */
function priceOf({ unitPrice }: TypedLine): string | number {
  return typeof unitPrice === 'number' && unitPrice % 1 && unitPrice === cents(unitPrice) ? unitPrice.toFixed(2) : unitPrice;
}

function input(line: TypedLine, at: number, field: TypedField, label: string, more: Record<string, unknown> = {}): Html {
  const own = {
    id: `pp-${field}-${at}`,
    value: line[field] || '',
    'aria-label': label,
    placeholder: label,
    oninput: call('_ppRow', at, field, value),
  };
  return html`<input${attributes({ type: 'text', autocomplete: 'off', ...own, ...more })} />`;
}

function choice(id: string, title: string, choices: readonly Choice[], chosen: string, change: Call): Html {
  const options = choices.map(
    (one) => html`<option${attributes({ value: one.value, selected: one.value === chosen })}>${one.label}</option>`,
  );
  return html`<select${attributes({ id, title, 'aria-label': title, onchange: change })}>${options}</select>`;
}

export function _zvPpTierCell(line: TypedLine, at: number, tiers: readonly { name: string }[], product?: SheetProduct): Html {
  if (_PP?._tierAdd === at) {
    const own = {
      placeholder: 'New tier, then Enter',
      maxlength: longestTierName,
      onkeydown: call('_zvPpTierKey', event, at),
      onblur: call('_zvPpTierDone', at, value),
    };
    return html`<input${attributes({ type: 'text', id: `pp-tier-${at}`, 'aria-label': 'New tier', ...own })} />`;
  }
  if (!product) return input(line, at, 'tier', 'Tier', { list: 'ppTiers' });
  const names = [...new Set([...tiers.map(({ name }) => name), line.tier])].filter(Boolean);
  const choices = [
    { value: '', label: '— tier —' },
    ...names.map((name) => ({ value: name, label: name })),
    { value: '__add', label: '+ Add tier…' },
  ];
  return choice(`pp-tier-${at}`, 'Tier', choices, line.tier, call('_zvPpTierPick', at, value));
}

export function _zvPpWhenCell(line: TypedLine, at: number, years: number): Html {
  const each = Array.from({ length: years + 1 }, (_, year) => ({ value: String(year), label: year ? `Y${year}` : 'All' }));
  const choices = [...each, { value: 'custom', label: hasMonths(line) ? shortLabel(line) : 'Months…' }];
  const title = 'When this line applies: every year, one contract year, or its own months';
  return choice(`pp-when-${at}`, title, choices, hasMonths(line) ? 'custom' : String(line.year), call('_zvPpWhen', at, value));
}

export function _zvPpWhenRow(line: TypedLine, at: number): Html | '' {
  if (!hasMonths(line)) return '';
  const count = (field: 'startMonth' | 'months', title: string): Html =>
    html`<input${attributes({ type: 'number', class: 'num', id: `pp-${field}-${at}`, title, 'aria-label': title, min: 1, max: MAX_MONTHS, value: line[field], oninput: call('_zvPpMo', at, field, value) })} />`;
  const choices = Object.entries(bases).map(([per, label]) => ({ value: per, label }));
  return html`<p class="quote-months">Starts month ${count('startMonth', 'The month of the contract this line starts in')}
    runs for ${count('months', 'How many months this line runs')} months · the price is
    ${choice(`pp-per-${at}`, 'What the price is for', choices, line.per ?? 'month', call('_zvPpMo', at, 'per', value))}<b id="pp-span-${at}">${longLabel(line)}</b></p>`;
}

function lineRow(line: TypedLine, at: number, years: number): Html {
  const product = productOf(line);
  const figure = { class: 'num', inputmode: 'decimal', placeholder: '0' };
  const price = { ...figure, value: priceOf(line) || '' };
  return html`<div class="quote-line" role="group" aria-label="Line ${at + 1}">
    ${input(line, at, 'name', 'Item', { list: 'ppProducts' })}
    <span id="pp-tier-cell-${at}">${_zvPpTierCell(line, at, product?.tiers ?? [], product)}</span>
    ${input(line, at, 'qty', 'Quantity', figure)}${input(line, at, 'unitPrice', 'Unit price', price)}${input(line, at, 'discountPct', 'Discount in percent', figure)}
    ${_zvPpWhenCell(line, at, years)}
    <span class="row">${iconButton({ label: 'Copy into the next year or months', icon: 'copy', small: true, press: call('_ppDupRow', at) })}${iconButton({ label: 'Remove this line', icon: 'close', small: true, press: call('_ppDelRow', at) })}</span>
    ${input(line, at, 'note', 'Note', { class: 'quote-note sm' })}${input(line, at, 'unit', 'Unit', { class: 'quote-unit sm' })}${_zvPpWhenRow(line, at)}
  </div>`;
}

export function _ppPaintRows(): void {
  if (!_PP) return;
  const { lines, data } = _PP;
  const years = Math.max(3, Math.ceil(data.opportunity.termMonths / 12), ...lines.map(({ year }) => year));
  const offers = (id: string, names: string[]): Html =>
    html`<datalist id="${id}">${[...new Set(names)].filter(Boolean).map((name) => html`<option value="${name}"></option>`)}</datalist>`;
  const focusAgain = rememberFocus();
  const [products, tiers] = [data.products.map(({ name }) => name), lines.map(({ tier }) => tier)];
  drawInto(
    'ppRows',
    html`${lines.map((line, at) => lineRow(line, at, years))}${offers('ppProducts', products)}${offers('ppTiers', tiers)}`,
  );
  focusAgain(document);
}

function changed(): void {
  _ppPaintRows();
  _ppPreview();
}

/** Only the one cell: a whole new table would swallow the click or the key that led out of it. */
function paintTier(line: TypedLine, at: number): void {
  const product = productOf(line);
  drawInto(`pp-tier-cell-${at}`, _zvPpTierCell(line, at, product?.tiers ?? [], product));
}

export function _ppRow(at: number, field: TypedField, typed: string): void {
  const line = _PP?.lines[at];
  if (!line) return;
  const productId = line.productId;
  line[field] = typed;
  if (field === 'name') line.productId = productNamed(typed)?.id ?? '';
  if (line.productId !== productId) paintTier(line, at);
  _ppPreview();
}

export function _ppAddRow(): void {
  const count = _PP?.lines.push(newLine()) ?? 0;
  changed();
  document.getElementById(`pp-name-${count - 1}`)?.focus();
}

export function _ppDelRow(at: number): void {
  const builder = _PP;
  const [entry] = builder?.lines.splice(at, 1) ?? [];
  changed();
  const list = (): TypedLine[] | undefined => (_PP === builder ? builder?.lines : undefined);
  if (entry?.name.trim()) offerBack(`${entry.name.trim()} removed`, { list, at, entry, redrawn: changed });
}

/** The copy of a months line takes up where its item ends. */
export function _zvPpDupFix(copy: TypedLine, source: TypedLine, ofItem: readonly TypedLine[]): void {
  if (hasMonths(source)) Object.assign(copy, { year: 0, startMonth: monthAfter(ofItem) });
}

/** Builds a ramp: each copy goes into the next contract year that its item has no line for. */
export function _ppDupRow(at: number): void {
  const source = _PP?.lines[at];
  if (!_PP || !source) return;
  const ofItem = linesOfItem(source);
  const copy = { ...source, year: Math.min(lastYear, source.year + 1) };
  while (copy.year < lastYear && ofItem.some(({ year }) => year === copy.year)) copy.year += 1;
  _zvPpDupFix(copy, source, ofItem);
  _PP.lines.splice(_PP.lines.lastIndexOf(ofItem.at(-1) ?? source) + 1, 0, copy);
  changed();
}

export function _zvPpWhen(at: number, chosen: string): void {
  const line = _PP?.lines[at];
  if (!line) return;
  if (chosen === 'custom') {
    const startMonth = line.year ? spanOf(line).start : monthAfter(linesOfItem(line).filter((other) => other !== line));
    // A price that stands there already was meant for a year.
    const per = Number(String(line.unitPrice).replace(/[^\d.-]/g, '')) > 0 ? 'year' : 'month';
    Object.assign(line, { year: 0, startMonth, months: 12, per });
  } else {
    for (const field of ['startMonth', 'months', 'per'] as const) delete line[field];
    line.year = Number(chosen);
  }
  changed();
}

/** The labels change in place, so that the box keeps the focus. */
export function _zvPpMo(at: number, field: 'startMonth' | 'months' | 'per', typed: string): void {
  const line = _PP?.lines[at];
  if (!line || (field !== 'per' && !/\d/.test(typed))) return;
  if (field === 'per') line.per = typed === 'year' || typed === 'period' ? typed : 'month';
  else line[field] = Math.min(MAX_MONTHS, Math.max(1, Math.trunc(Number(typed)) || 1));
  document.getElementById(`pp-span-${at}`)?.replaceChildren(longLabel(line));
  document.querySelector(`#pp-when-${at} > [value=custom]`)?.replaceChildren(shortLabel(line));
  _ppPreview();
}

export function _zvPpTierPick(at: number, chosen: string): void {
  const line = _PP?.lines[at];
  if (!_PP || !line) return;
  const unitOf = (tier: string): string => tierNamed(productOf(line)?.tiers ?? [], tier)?.unit ?? '';
  if (chosen === '__add') _PP._tierAdd = at;
  else {
    // The unit goes along with its tier, unless the seller typed another.
    const isTyped = line.unit !== '' && line.unit !== unitOf(line.tier);
    Object.assign(line, { tier: chosen, ...(!isTyped && { unit: unitOf(chosen) }) });
  }
  changed();
  document.getElementById(`pp-tier-${at}`)?.focus();
}

export function _zvPpTierKey(press: KeyboardEvent, at: number): void {
  if (press.key !== 'Enter' && press.key !== 'Escape') return;
  press.preventDefault();
  void _zvPpTierDone(at, press.key === 'Enter' ? (press.target as HTMLInputElement).value : '');
  document.getElementById(`pp-tier-${at}`)?.focus();
}

/** A new tier goes on the line, and into the catalog for the next quote. */
export async function _zvPpTierDone(at: number, typed: string): Promise<void> {
  const line = _PP?.lines[at];
  if (!_PP || !line || _PP._tierAdd !== at) return;
  _PP._tierAdd = -1;
  const name = typed.trim().slice(0, longestTierName);
  const product = productOf(line);
  const known = tierNamed(product?.tiers ?? [], name);
  if (name) line.tier = known?.name ?? name;
  const isNew = Boolean(name) && product !== undefined && !known;
  if (isNew) product.tiers.push({ name });
  paintTier(line, at);
  _ppPreview();
  if (!isNew) return;
  const answer = await ask(addProductTier, { productId: product.id, name });
  if (answer.ok) return tell(`“${name}” added to ${product.name || 'the product'}’s tiers.`, 'ok');
  tell(
    `The tier is on this quote, but was not added to the product${answer.error === noServer ? '.' : `: ${answer.error || 'no reason given'}`}`,
    'late',
  );
}
