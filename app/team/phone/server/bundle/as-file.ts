import { dealMoney } from '#book/deals/shared/money.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import type { Bundle, BundledAccount } from './build.ts';

const style = `body{font:16px/1.45 system-ui;max-width:44em;margin:auto;padding:1em}summary{padding:.7em 0;font-weight:600}
details{border-top:1px solid #8884}p{white-space:pre-wrap;overflow-wrap:anywhere}h3{margin-bottom:0}:root{color-scheme:light dark}`;

function written(field: string, value: unknown): unknown {
  if (field === 'amount') return dealMoney(value);
  return /At$|^date$/.test(field) ? _cfDayOf(String(value)) : value;
}

function section(title: string, lines: unknown[][]): string {
  const written = lines.map((parts) => `<p>${xmlText(parts.filter(Boolean).join(' · '))}</p>`);
  return written.length ? `<h3>${title}</h3>${written.join('')}` : '';
}

function account({ company, contacts, deals, notes, activities, mail, zones }: BundledAccount): string {
  const pick = (rows: Record<string, unknown>[], fields: string): unknown[][] =>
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
      prospects.map((one) => [one.name, one.company, one.email, one.status]),
    ),
  );
  return `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">
<title>zovira accounts</title><style>${style}</style><h1>Accounts as of ${_cfDayOf(at)}</h1>${accounts.map(account).join('')}${rosters.join('')}</html>`;
}
