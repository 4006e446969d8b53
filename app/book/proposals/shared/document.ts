/** The quote as the buyer gets it. Its styles stand in its elements, for mail programs keep no others. */
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { xmlText as escaped } from '#core/shared/xml-text.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import type { DealPerson } from '#book/deals/shared/deal-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { ProposalOptions, ProposalVersion } from './proposal.ts';
import { moneyOf, type Totals, type WorkedLine } from './totals.ts';

/** Whom a quote is for. */
export interface Party {
  name: string;
  logo: string;
  logoIsData: boolean;
  companyId: string;
}
interface Named {
  name?: string | undefined;
}

const font = 'font-family:-apple-system,Segoe UI,Helvetica,Arial,sans-serif';
const small = 'font-size:12px;font-weight:400;color:#6b7280';
const lineBelow = 'border-bottom:1px solid #e5e7eb';

function cell(content: string, style = '', span = 1): string {
  return `<td${span > 1 ? ` colspan="${span}"` : ''} style="padding:8px;vertical-align:top;${style}">${content}</td>`;
}

type Money = (amount: number) => string;

const right = 'text-align:right;white-space:nowrap';
const columns: {
  readonly [Name in 'tier' | 'qty' | 'unitPrice' | 'discount' | 'lineTotal']: readonly [
    head: string,
    style: string,
    of: (line: WorkedLine, money: Money) => string,
  ];
} = {
  tier: ['Tier', 'text-align:left', ({ tier }) => escaped(tier) || '—'],
  qty: ['Qty', right, ({ qty }) => qty.toLocaleString('en-US')],
  unitPrice: [
    'Unit price',
    'text-align:right',
    ({ unitPrice, unit }, money) => money(unitPrice) + (unit && ` <span style="${small}">${escaped(unit)}</span>`),
  ],
  discount: ['Discount', right, ({ discountPct }) => (discountPct ? `${discountPct}%` : '—')],
  lineTotal: ['Total', `${right};font-weight:600`, ({ lineTotal }, money) => money(lineTotal)],
};

export interface RowMakers {
  col: { [Name in keyof typeof columns]: boolean };
  o: ProposalOptions;
  bandRow(label: string): string;
  lineRow(line: WorkedLine): string;
  yearSub(label: string, amount: number): string;
}

function makersFor(
  o: ProposalOptions,
  money: Money,
): RowMakers & { head: string; totalRow(label: string, amount: number, isLast?: boolean): string } {
  const [tier, qty, unitPrice, discount, lineTotal] = [o.showTier, o.showQty, o.showUnitPrice, o.showDiscount, o.showLineTotal].map(
    (on) => on !== false,
  );
  const col = { tier, qty, unitPrice, discount, lineTotal } as RowMakers['col'];
  const shown = Object.entries(columns).flatMap(([name, column]) => (col[name as keyof typeof col] ? [column] : []));
  const heading = (text: string, style: string): string =>
    `<th style="padding:8px;${style};${small};border-bottom:1px solid #111827">${text}</th>`;
  const sumRow = (label: string, amount: number, style: string): string =>
    shown.length
      ? `<tr>${cell(escaped(label), `text-align:right;${style}`, shown.length)}${cell(money(amount), `${right};${style}`)}</tr>`
      : `<tr>${cell(`${escaped(label)} ${money(amount)}`, `text-align:right;${style}`)}</tr>`;
  return {
    col,
    o,
    head: `<tr>${heading('Item', 'text-align:left')}${shown.map(([text, style]) => heading(text, style)).join('')}</tr>`,
    bandRow: (label) => `<tr>${cell(escaped(label), 'background:#f3f4f6;font-size:12px;font-weight:600', shown.length + 1)}</tr>`,
    lineRow(line) {
      const item = `<span style="font-weight:600">${escaped(line.name) || 'Item'}</span>${line.note && `<div style="${small}">${escaped(line.note)}</div>`}`;
      return `<tr>${cell(item, lineBelow)}${shown.map(([, style, of]) => cell(of(line, money), `${style};${lineBelow}`)).join('')}</tr>`;
    },
    yearSub: (label, amount) => sumRow(label, amount, 'color:#6b7280'),
    totalRow: (label, amount, isLast) => sumRow(label, amount, isLast ? 'font-size:16px;font-weight:700;border-top:1px solid #111827' : ''),
  };
}

/** The rows of a quote that is priced month by month: one band for each run of months. */
export function rows({ periods }: Totals, { col, o, bandRow, lineRow, yearSub }: RowMakers): string {
  const hasSubtotals = periods.length > 1 && col.lineTotal && o.showYearTotals !== false;
  const written = periods.flatMap(({ label, lines, subtotal }) => [
    bandRow(label),
    ...lines.map((line) => lineRow({ ...line, unit: [line.unit, line.rate].filter(Boolean).join(' ') })),
    hasSubtotals ? yearSub(`${label} total`, subtotal) : '',
  ]);
  return written.join('');
}

/** The rows of a quote that is priced by years. Where the years differ, each has its band and its total. */
function yearRows({ lines, years }: Totals, { col, o, bandRow, lineRow, yearSub }: RowMakers): string {
  if (lines.every(({ year }) => !year)) return lines.map(lineRow).join('');
  const bands = [...Map.groupBy(lines, ({ year }) => year)].toSorted(([a], [b]) => a - b);
  const written = bands.flatMap(([year, own]) => [bandRow(year ? `Year ${year}` : 'Every year'), ...own.map(lineRow)]);
  const hasSubtotals = years.length > 1 && col.lineTotal && o.showYearTotals !== false;
  return [...written, ...(hasSubtotals ? years.map(({ year, subtotal }) => yearSub(`Year ${year} total`, subtotal)) : [])].join('');
}

/** The sums under the lines; the last is what the buyer signs for. */
function sumsOf(
  { lines, subtotal, discountTotal, net, perYear, months, contractTotal, periods, firstYear }: Totals,
  showsDiscount: boolean,
): [string, number][] {
  // Where the years differ, the sum of the lines is no amount that anybody pays.
  const addsUp = periods.length > 0 || lines.every(({ year }) => !year);
  const sums: ([string, number] | false)[] = [
    addsUp && showsDiscount && discountTotal > 0 && ['Subtotal', subtotal],
    addsUp && showsDiscount && discountTotal > 0 && ['Discount', -discountTotal],
    periods.length > 0 && months > 12 && ['First 12 months', firstYear],
    perYear > 0 && months > 0 && months !== 12 && ['Per year', perYear],
    months ? [`Total over ${months} month${months === 1 ? '' : 's'}`, contractTotal] : ['Total', net],
  ];
  return sums.filter((one) => one !== false);
}

export const titleOf = ({ title }: ProposalOptions): string => title?.trim() || 'Pricing';

/** Reads nothing: the preview, the mail and the PDF are this one text. */
export function _proposalHtml(deal: Named, opts: ProposalOptions, totals: Totals, party: Party): string {
  const makers = makersFor(opts, moneyOf(totals));
  const sums = sumsOf(totals, makers.col.discount).map(([label, amount], at, all) => makers.totalRow(label, amount, at === all.length - 1));
  const logo = party.logo && `<img src="${escaped(party.logo)}" alt="" height="36" style="float:right;height:36px">`;
  const forWhom = [party.name && `Prepared for ${party.name}`, deal.name].filter(Boolean).join(' · ');
  return `<div style="${font};max-width:640px;font-size:14px;line-height:1.4;color:#111827;background:#ffffff">${logo}
<div style="padding:0 8px;font-size:20px;font-weight:700">${escaped(titleOf(opts))}</div><div style="padding:2px 8px 12px;${small}">${escaped(forWhom)}</div>
<table cellspacing="0" cellpadding="0" style="width:100%;border-collapse:collapse;font-size:14px;color:#111827"><thead>${makers.head}</thead><tbody>${(totals.periods.length ? rows : yearRows)(totals, makers)}${sums.join('')}</tbody></table></div>`;
}

/** The whole page that is printed. */
export function _proposalPdfDoc(
  inner: string,
  deal: Named,
  { v, opts }: Partial<ProposalVersion>,
  config: Config,
  today: Date = new Date(),
): string {
  const seller = [firstText(config, 'companyName', 'orgName', 'myCompany'), ownName(config), config.userEmail];
  const stamp = [v && `Version ${v}`, today.toLocaleDateString('en-US', { dateStyle: 'long' })];
  const lines = [seller, stamp].map((parts) => escaped(parts.filter(Boolean).join(' · '))).filter(Boolean);
  return `<!doctype html><html><head><meta charset="utf-8"><title>${escaped(`${titleOf(opts ?? {})} — ${deal.name ?? ''}`)}</title></head>
<body style="margin:0;background:#fff">${inner}<div style="${font};${small};max-width:640px;margin-top:24px;padding:8px;box-sizing:border-box;border-top:1px solid #e5e7eb">${lines.join('<br>')}</div></body></html>`;
}

/** Who gets the quote: the main person, else the first who has an address; somebody who may be mailed before all others. */
export function _zvQuotePickTo<Person extends Partial<DealPerson>>(people: readonly Person[]): Person | undefined {
  const reachable = people.filter(({ email = '' }) => email.indexOf('@') > 0);
  const open = reachable.filter(({ noMail }) => !noMail);
  const first = open.length ? open : reachable;
  return first.find(({ main }) => main) ?? first[0];
}

/** The mail that carries a quote. */
export function quoteMail(document: string, deal: Named, opts: ProposalOptions, to?: Named): { subject: string; html: string } {
  const firstName = firstNameOf(to?.name ?? '');
  const greeting = firstName ? `<p>Hi ${escaped(firstName)},</p>` : '';
  return { subject: [titleOf(opts), deal.name].filter(Boolean).join(' — '), html: `${greeting}${document}<br>` };
}
