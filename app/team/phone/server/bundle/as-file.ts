import { dealMoney } from '#book/deals/shared/money.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { wayTo } from '../../shared/ways.ts';
import type { Bundle, BundledAccount } from './build.ts';

const style = `body{font:16px/1.45 system-ui;max-width:44em;margin:auto;padding:1em}summary{padding:.7em 0;font-weight:600}
details{border-top:1px solid #8884}p{white-space:pre-wrap;overflow-wrap:anywhere}h3{margin-bottom:0}a{display:inline-block;padding:.5em 0}:root{color-scheme:light dark}`;

/** The file may be read in another year. */
const dayOf = (value: unknown): string => nearDay(value, new Date(0));

const ways = new Map([
  ...['companyPhone', 'phone', 'mobile'].map((field) => [field, wayTo.phone] as const),
  ...['companyUrl', 'url'].map((field) => [field, wayTo.website] as const),
  ['email', wayTo.email],
]);

function written(field: string, value: unknown): string {
  if (!value) return '';
  if (field === 'amount') return xmlText(dealMoney(value));
  const text = xmlText(/(?:At|Date)$|^date$/.test(field) ? dayOf(value) : String(value));
  const way = ways.get(field)?.(String(value));
  return way ? `<a href="${xmlText(way)}">${text}</a>` : text;
}

function section(title: string, lines: string[][]): string {
  const paragraphs = lines.map((parts) => `<p>${parts.filter(Boolean).join(' · ')}</p>`);
  return paragraphs.length ? `<h3>${title}</h3>${paragraphs.join('')}` : '';
}

function account({ company, contacts, deals, notes, activities, mail, zones }: BundledAccount): string {
  const pick = (rows: Record<string, unknown>[], fields: string): string[][] =>
    rows.map((row) => fields.split(' ').map((field) => written(field, row[field])));
  return [
    `<details><summary>${xmlText(company['name'] ?? '')}</summary>`,
    section('Account', pick([company], 'companyUrl companyPhone companyAddress companyCity companyState')),
    section('People', pick(contacts, 'name jobTitle email phone mobile')),
    section('Deals', pick(deals, 'name stage amount closeDate nextStep')),
    section('Activities', pick(activities, 'dueDate subject status')),
    section('Notes', pick(notes, 'date text')),
    section('Mail', pick(mail, 'sentAt fromName subject text')),
    section('Zones', pick(zones, 'title url')),
    '</details>',
  ].join('');
}

/** One page that needs neither a script nor a network. */
export function asFile({ at, accounts, events }: Bundle): string {
  const rosters = events.map(({ name, prospects = [] }) =>
    section(
      xmlText(name),
      prospects.map((one) => (['name', 'company', 'email', 'status'] as const).map((field) => written(field, one[field]))),
    ),
  );
  return `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">
<title>zovira accounts</title><style>${style}</style><h1>Accounts as of ${dayOf(at)}</h1>${accounts.map(account).join('')}${rosters.join('')}</html>`;
}
