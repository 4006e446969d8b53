import { html, type Html } from '#core/page/html.ts';
import { avatar, figure, stage, type Outcome } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _oppOutcome, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { _cfDayOf, shownForm } from '../../shared/calendar-day.ts';
import { _etIsNumeric } from '../../shared/cell-order.ts';
import { _etRowVal, _rowVal, cellText, sourceWords, yesOrNo } from '../../shared/cell-value.ts';
import { isCode } from '../../shared/field-format.ts';
import { fullMoney } from '../../shared/short-money.ts';
import { clockText } from '../../shared/time-of-day.ts';
import { normalizeUrl, shownAddress } from '../../shared/web-address.ts';
import type { Formatter, Formatters } from '../grid/state.ts';
import type { ColumnKind } from './column-kind.ts';
import { _defaultFormatters } from './default-formatters.ts';
import { _etLiCell } from './linkedin.ts';
import { emptyMark, isEmpty } from './marks.ts';

function team(_: unknown, row: AnyRecord): Html {
  const names = cellText(_etRowVal(row, 'accountTeam'));
  if (!names) return emptyMark;
  const [first = ''] = names.replace(/^★ /, '').split(',');
  const owned = names.startsWith('★ ');
  return html`<span class="row">${avatar({ name: first, size: 20 })}<span class="cut">${owned && html`<span class="star">★</span>`}${names.replace(/^★ /, '')}</span></span>`;
}

function site(value: unknown): Html {
  const address = cellText(value).trim();
  if (!normalizeUrl(address)) return html`${address}`;
  const href = /^https?:/i.test(address) ? address : `https://${address}`;
  return html`<a class="site" href="${href}" target="_blank" rel="noopener" tabindex="-1">${shownAddress(address)}</a>`;
}

function dealStage(value: unknown): Html {
  const word = cellText(value);
  if (!word) return html``;
  const at = OPP_STAGES.indexOf(word);
  const outcome: Outcome = _oppOutcome({ stage: word }) || 'open';
  // Other records than deals have stages too.
  if (at < 0 && outcome === 'open') return html`${capital(word)}`;
  return stage(word, outcome === 'open' ? at + 1 : 5, outcome);
}

/** The people of each company are counted after the list was read, which takes a while in a large book; nobody is a 0. */
function people(value: unknown): Html {
  return isEmpty(value) ? html`<span class="muted" title="Being counted">…</span>` : figure(cellText(value));
}

const usual: Formatters = {
  accountTeam: team,
  contactsCount: people,
  companyUrl: site,
  url: site,
  website: site,
  companyLinkedinUrl: _etLiCell,
  linkedIn: _etLiCell,
  linkedinUrl: _etLiCell,
  stage: dealStage,
  source: (value) => html`${sourceWords(cellText(value))}`,
};

const grouped: Intl.NumberFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 });

/** A number as people write what the column holds. */
export function numberText(text: string, kind: ColumnKind): string {
  const number = Number(text.replaceAll(',', ''));
  return kind === 'currency' ? fullMoney(number) : `${grouped.format(number)}${kind === 'percent' ? '%' : ''}`;
}

/** Money, counts and days as people write them; anything else as it is. */
function plain(value: unknown, kind: ColumnKind): Html {
  if (typeof value === 'boolean') return html`${yesOrNo(value)}`;
  const text = cellText(value);
  if (kind === 'text' || !text) return html`${clockText(text)}`;
  const day = _cfDayOf(text);
  if (day) return figure(shownForm(day), 'muted');
  return _etIsNumeric(value) ? figure(numberText(text, kind)) : html`${clockText(text)}`;
}

/** Telephone numbers, postcodes and the like are read digit by digit. */
function code(value: unknown): Html {
  const text = cellText(value);
  return /\d/.test(text) ? figure(text) : html`${text}`;
}

function own(table: Formatters, field: string): Formatter | undefined {
  return Object.hasOwn(table, field) ? table[field] : undefined;
}

/** How the user's own types have what they declared, whatever its field is called. */
const declaredAs: Formatters = { url: site, pill: _defaultFormatters['status']! };

/** How a grid writes the cells of a column: in the caller's way, in that of the field, or plainly. */
export function cellWriter(field: string, kind: ColumnKind, formatters: Formatters = {}, declared = ''): (row: AnyRecord) => Html {
  const formatter = own(formatters, field) ?? own(_defaultFormatters, field) ?? own(usual, field) ?? own(declaredAs, declared);
  if (formatter) return (row) => formatter(_rowVal(row, field), row);
  if (kind === 'text' && isCode(field)) return (row) => code(_etRowVal(row, field));
  return (row) => plain(_etRowVal(row, field), kind);
}

/** What stands in a cell's editor: the stored value as text. */
export function rawText(row: AnyRecord, field: string): string {
  const value = _rowVal(row, field);
  if (typeof value === 'boolean') return yesOrNo(value);
  return isEmpty(value) ? '' : cellText(_etRowVal(row, field));
}
