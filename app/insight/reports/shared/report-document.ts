/** Reports as documents: for the printer, a shared page and the app's own preview, so every style stands in its element. */
import { legible, readableOn } from '#core/shared/colour.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { guessFormat, readAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { ActivityCompany, ActivityContact } from './activity.ts';
import { usualKit, type BrandKit } from './brand-kit.ts';

export interface Looks {
  title: string;
  brand?: BrandKit | undefined;
}

/** The kit's colour for words on the white page, which it may be too light for. */
const inWords = (colour: string): string => legible(colour, '#222222', '#ffffff', '#f7f7f7');
const written = (value: unknown): string => xmlText(cellText(value));

/** `company.companyCity` is headed "City (company)"; a blank follows a full stop in a field's own name. */
export function headingOfField(field: string): string {
  const [, of = '', inner = ''] = /^(\w+)\.(\S.*)$/.exec(field) ?? [];
  return inner ? `${labelOf(inner)} (${labelOf(of).toLowerCase()})` : labelOf(field);
}

/** A value as people read it; files for a spreadsheet keep the plain number. */
export function shownValue(field: string, value: unknown, money: readonly string[] = []): string {
  const amount = money.includes(field) || guessFormat(field) === 'currency' ? readAmount(value) : undefined;
  return amount === undefined ? cellText(value) : fullMoney(amount);
}

const rowsLookedAt = 200;
/** Whether a column holds figures alone, which stand at its end. */
export function holdsFigures(field: string, records: readonly AnyRecord[], money?: readonly string[]): boolean {
  const filled = records
    .slice(0, rowsLookedAt)
    .map((record) => record[field])
    .filter((value) => cellText(value));
  return filled.length > 0 && filled.every((value) => typeof value === 'number' || shownValue(field, value, money) !== cellText(value));
}

/** So many columns are read on an upright sheet; for more it lies, and grows with them: what is wider than its paper is cut off. */
const mostUpright = 6;
function paperFor(columns: number): string {
  const width = Math.max(297, 30 + 36 * columns);
  return columns > mostUpright ? `@page{size:${width}mm ${Math.round(width / Math.SQRT2)}mm;margin:15mm}` : '';
}

/** A complete page around the body, with the kit's logo, fonts, colours and footer. */
function asPage({ title, brand }: Looks, body: string, columns = 0): string {
  const { primaryColor, fontFamily, footerText, logoBase64 } = { ...usualKit, ...brand };
  const logo = logoBase64 && `<img src="${xmlText(logoBase64)}" alt="" style="max-height:48px;max-width:220px" />`;
  return `<!doctype html><html lang="en"><head><meta charset="utf-8" /><meta name="viewport" content="width=device-width" />
<title>${written(title)}</title>
<style>body{margin:24px;background:#fff;color:#222;font:13px/1.45 ${fontFamily.replace(/[<>{};]/g, '')}}tr{break-inside:avoid}thead{display:table-header-group}@media print{.long{overflow-wrap:anywhere}}${paperFor(columns)}</style></head>
<body><header style="display:flex;align-items:center;gap:16px;border-bottom:2px solid ${xmlText(primaryColor)};padding-bottom:12px;margin-bottom:16px">
${logo}<h1 style="margin:0;font-size:22px;color:${inWords(primaryColor)}">${written(title)}</h1></header>
${body}${footerText && `<footer style="margin-top:24px;color:#666;font-size:11px">${written(footerText)}</footer>`}</body></html>`;
}

const cell = 'padding:5px 8px;text-align:left;vertical-align:top;border-bottom:1px solid #e4e4e4';

/** Web addresses and the like are broken on paper, where they would widen their column; other words stay whole. */
const longWord = /\S{21}/;
/** Phone numbers and days, which would be broken at their hyphens. */
const inFigures = /^[\d ()+./:-]{6,20}$/;

function dataCell(inner: string, look = ''): string {
  return `<td${longWord.test(inner) ? ' class="long"' : ''} style="${look}${inFigures.test(inner) ? ';white-space:nowrap' : ''}">${inner}</td>`;
}

function table(headings: readonly string[], rows: readonly (readonly string[])[], atEnd: readonly boolean[] = []): string {
  const looks = headings.map((_, at) => (atEnd[at] ? `${cell};text-align:right;white-space:nowrap` : cell));
  const head = headings.map((heading, at) => `<th style="${looks[at]};color:#555">${written(heading)}</th>`).join('');
  const lines = rows.map(
    (cells, at) =>
      `<tr${at % 2 ? ' style="background:#f7f7f7"' : ''}>${cells.map((inner, column) => dataCell(inner, looks[column])).join('')}</tr>`,
  );
  return `<table style="width:100%;border-collapse:collapse"><thead><tr>${head}</tr></thead><tbody>${lines.join('')}</tbody></table>`;
}

export interface DataReportShown extends Looks {
  fields: readonly string[];
  records: readonly AnyRecord[];
  groupBy?: string | null | undefined;
  groups?: readonly { key: string; count: number }[] | undefined;
  money?: readonly string[] | undefined;
}

/** A website goes by its name on paper, where its whole address would be broken. */
const asRead = (text: string): string => text.replace(/^https?:\/\/(?:www\.)?([^\s/?#]+)\/?$/i, '$1');

export function dataReportPage(report: DataReportShown): string {
  const { fields, records, groupBy, groups = [], money } = report;
  const counts = groups.length
    ? `<p>${groups.map(({ key, count }) => `${xmlText(shownValue(groupBy ?? '', key, money))}: <b>${count}</b>`).join(' &#183; ')}</p>`
    : `<p>${counted(records.length, 'row')}</p>`;
  const rows = records.map((record) => fields.map((field) => xmlText(asRead(shownValue(field, record[field], money)))));
  const atEnd = fields.map((field) => holdsFigures(field, records, money));
  return asPage(report, counts + table(fields.map(headingOfField), rows, atEnd), fields.length);
}

export interface ActivityShown extends Looks {
  companies: readonly ActivityCompany[];
  /** For the account reports: a heading and its companies each, over these days. */
  groups?: readonly { nam: string; companies: readonly ActivityCompany[] }[] | undefined;
  days?: number | undefined;
}

function personRow(contact: ActivityContact, colour: string): string[] {
  const { firstName = '', lastName = '', email = '', jobTitle, linkedIn = '', emailCount, lastEmail, outcome } = contact;
  const address = /^https?:\/\//i.test(linkedIn) ? linkedIn : linkedIn && `https://${linkedIn}`;
  const link = address && ` <a href="${xmlText(address)}" target="_blank" rel="noopener noreferrer" style="font-size:11px">LinkedIn</a>`;
  const tone = outcome === 'Active' ? 'color:#666' : `font-weight:bold;color:${inWords(colour)}`;
  return [
    written(`${firstName} ${lastName}`.trim() || email) + link,
    written(jobTitle),
    String(emailCount),
    written(lastEmail),
    `<span style="${tone}">${outcome}</span>`,
  ];
}

function companySection({ company, url, contacts, totalEmails }: ActivityCompany, { primaryColor, accentColor }: typeof usualKit): string {
  const facts = [url.replace(/^\w+:\/*/, ''), counted(contacts.length, 'contact'), counted(totalEmails, 'email')]
    .filter(Boolean)
    .map(written);
  return `<section style="margin:0 0 18px;content-visibility:auto;contain-intrinsic-size:auto 160px">
<div style="display:flex;justify-content:space-between;gap:16px;padding:6px 8px;background:${xmlText(accentColor)};color:${readableOn(accentColor)}"><b>${written(company)}</b> <span>${facts.join(' &#183; ')}</span></div>
${table(
  ['Name', 'Title', '# Emails', 'Last Email', 'Outcome'],
  contacts.map((contact) => personRow(contact, primaryColor)),
)}</section>`;
}

/** Who was written to, company by company: a complete page for export, else markup for a place of the app. */
export function _buildActivityReportHtml(report: ActivityShown, isExport: boolean): string {
  const { brand, companies, groups, days } = report;
  const kit = { ...usualKit, ...brand };
  const sections = (own: readonly ActivityCompany[]): string =>
    own.map((company) => companySection(company, kit)).join('') || '<p>No mail went out in this time.</p>';
  const over = days === undefined ? '' : `<p>${days >= allTime ? 'All time' : `The last ${counted(days, 'day')}`}</p>`;
  const body = groups
    ? over +
      (groups.map(({ nam, companies: own }) => `<h2 style="font-size:17px">${written(nam)}</h2>${sections(own)}`).join('') || sections([]))
    : over + sections(companies);
  return isExport ? asPage(report, body) : `<div style="background:#fff;color:#222;padding:12px">${body}</div>`;
}

/** So many days stand for all time. */
export const allTime = 9999;
