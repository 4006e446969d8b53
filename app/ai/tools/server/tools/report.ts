import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import { localDay, onTheClock } from '#book/records/shared/calendar-day.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { fieldsOf, SHOWN_AT_FIRST } from '#book/records/shared/columns.ts';
import { guessFormat, readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { _lveVal } from '../../shared/query.ts';
import { aText, inputOf, someTexts } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool } from '../door.ts';
import { choosing, select } from '../queries/select.ts';
import { groupLines, groupsOf } from '../queries/shape.ts';
import { aRecord, textsOf, typeIn, typeNamed } from './arguments.ts';
import { auditSaid } from './audit.ts';

const mostRows = 5000;

const headings: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'On file': 'onFile',
    Company: 'companyName',
    Website: 'companyUrl url website',
    Title: 'jobTitle',
    'First name': 'firstName',
    'Last name': 'lastName',
    LinkedIn: 'linkedin linkedIn',
    Customer: 'isCustomer',
    'Account type': 'accountType',
    'Has opportunities': 'hasOpportunities',
    'Open opportunities': 'openOpportunities',
    Owner: 'accountOwner',
    'Account team': 'accountTeam',
    Created: 'createdAt',
    Updated: 'updatedAt',
    'Close date': 'closeDate',
    Contacts: 'count contactsCount',
    'Last emailed': 'lastEmailed',
  }).flatMap(([heading, keys]) => keys.split(' ').map((key) => [key, heading])),
);

export function _colWords(key: string): string {
  return (
    headings.get(key) ??
    capital(
      key
        .replace(/^company(?=[A-Z])/, '')
        .replace(/([a-z\d])([A-Z])/g, '$1 $2')
        .replace(/[_-]/g, ' '),
    )
  );
}

/** A value as the HTML of its cell: money as people write it, and a web or e-mail address as a link. */
export function _cellR(value: unknown, column: string): string {
  const amount = guessFormat(column) === 'currency' ? readAmount(value) : undefined;
  const text = amount === undefined ? cellText(onTheClock(value)).trim() : fullMoney(amount);
  if (!text) return '<span class="muted">—</span>';
  const hasScheme = /^https?:\/\//i.test(text);
  if (/^(https?:\/\/)?([\w-]+\.)+[a-z]{2,}(\/\S*)?$/i.test(text) && (hasScheme || /url|site|linkedin|domain|web/i.test(column))) {
    const shown = text.replace(/^(https?:\/\/)?(www\.)?/i, '').replace(/\/$/, '');
    return `<a href="${xmlText(hasScheme ? text : `https://${text}`)}" target="_blank" rel="noopener">${xmlText(shown)}</a>`;
  }
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text) ? `<a href="mailto:${xmlText(text)}">${xmlText(text)}</a>` : xmlText(text);
}

async function table<Row>(headers: readonly string[], rows: readonly Row[], cellsOf: (row: Row) => string[]): Promise<string> {
  const lines: string[] = [];
  await eachInSteps(rows, (row) => lines.push(`<tr><td>${cellsOf(row).join('</td><td>')}</td></tr>`));
  return `<table><thead><tr>${headers.map((header) => `<th>${xmlText(header)}</th>`).join('')}</tr></thead><tbody>\n${lines.join('\n')}\n</tbody></table>`;
}

const style = `body { margin: 40px auto; padding: 0 24px; max-width: 1100px; font: 14px/1.45 system-ui, sans-serif; color: #1c1c22 }
h1 { margin: 0; font-size: 22px } p, .muted, th { color: #6b6b76 } a { color: #5b3fd0; text-decoration: none }
table { margin-top: 24px; width: 100%; border-collapse: collapse } th { font-size: 12px; font-weight: 600 }
th, td { padding: 7px 14px 7px 0; border-bottom: 1px solid #e6e6ea; text-align: left; vertical-align: top }`;

function pageOf(title: string, summary: string, tables: readonly string[]): string {
  const head = `<meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${xmlText(title)}</title><style>${style}</style>`;
  return `<!doctype html>\n<html><head>${head}</head><body><h1>${xmlText(title)}</h1><p>${xmlText(summary)}</p>${tables.join('\n')}</body></html>`;
}

function usualFields({ use }: App, type: string): readonly string[] {
  return fieldsOf(SHOWN_AT_FIRST, type) ?? use(columns).getEntityAvailableFields(type).slice(0, 6);
}

export const customReport: AiTool = {
  name: 'custom_report',
  description:
    'Runs a table over the records of one type and files it as a report in Files, under Reports. For a table that the user keeps; it writes no prose.',
  input_schema: inputOf(
    {
      title: aText('The report’s title.'),
      entity_type: aRecord['entity_type'],
      fields: someTexts('The columns.'),
      ...choosing,
      group_by: aText('Also counts the records for each value of this field.'),
    },
    'entity_type',
  ),
  async run(input, { app, actions }) {
    const type = typeNamed(app, typeIn(input));
    const [asked, groupBy] = [textsOf(input['fields'] ?? input['return_fields']), firstText(input, 'group_by')];
    const named = asked.length ? asked : usualFields(app, type);
    const { records, fieldOf, query, dateNote, unknown } = await select(app, type, input, [...asked, groupBy], asked.length ? [] : named);
    if (!records.length)
      throw new ToolRefusal('No record matches, so no report was filed. Loosen the filters, or try them with query_records.');

    const fields = named.map(fieldOf);
    const { groups, noValue } = groupBy ? await groupsOf(records, fieldOf(groupBy), _lveVal) : { groups: [], noValue: 0 };
    const counts = [...groups, ...(noValue ? [{ key: '', count: noValue }] : [])];
    const tables = [
      groupBy && (await table([_colWords(fieldOf(groupBy)), 'Records'], counts, ({ key, count }) => [_cellR(key, groupBy), String(count)])),
      await table(fields.map(_colWords), records.slice(0, mostRows), (record) =>
        fields.map((field) => _cellR(_lveVal(record, field), field)),
      ),
    ];
    const [title, today] = [
      firstText(input, 'title') || pluralLabel(type, app.use(customTypes).all().get(type)),
      localDay(new Date(app.now())),
    ];
    const size =
      counted(records.length, 'record') +
      (records.length > mostRows ? `, of which the first ${counted(mostRows, 'is', 'are')} listed` : '');
    const page = pageOf(title, [size, query, dateNote, today].filter(Boolean).join(' · '), tables);
    const { id: docId, entityId: folderId = '' } = await app
      .use(documentFiling)
      .fileInFolder('Reports', `${title} ${today}.html`, 'text/html', Buffer.from(page));
    actions.push({ type: 'report_file', label: title, docId, folderId, filename: `${title}.html`, mimeType: 'text/html' });
    const said = auditSaid(app, 'report', `✓ Filed the report "${title}" in Files, under Reports: ${size}.`);
    return `${said}${phrase(' ', unknown, '.')}${phrase('\n', groupLines(groups))}${phrase('\n', noValue || '', ' with no value.')}`;
  },
};
