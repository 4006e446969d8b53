// The guests of an event as a table: what a file and a mail hold of them.
import { xmlText } from '#core/shared/xml-text.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { CsvMark, Sheet } from '#book/records/shared/sheet-files.ts';
import { registrationState } from './event.ts';
import { alsoThere, alwaysAsked, type FormField, sentKey } from './page-design.ts';

type ForEvent = { recordId: string };
export type AttendeeTable = Pick<Sheet, 'headings'> & { rows: string[][] };

/** Answers with the file itself. */
export const attendeeFile: Route<ForEvent & { mark?: CsvMark }, void> = route('GET', '/api/events/attendee-list.csv');
export const attendeeList: Route<ForEvent, { ok: true; filename: string } & AttendeeTable> = route('GET', '/api/events/attendee-list');
export interface ListSent {
  ok: true;
  /** Those reached, as they are told. */
  sent: string;
  /** Those not reached, each with the reason. */
  failed: string[];
  /** The mail went without the file. */
  fileSkipped: boolean;
  file: string;
}
export const sendAttendeeList: Route<ForEvent & { to: string[]; message: string; mark?: CsvMark }, ListSent> = route(
  'POST',
  '/api/events/attendee-list-send',
);

const headings = ['Name', 'First name', 'Last name', 'Email', 'Company', 'Status'];

export const titled = (key: string): string => key.replaceAll('_', ' ').replace(/^./, (letter) => letter.toUpperCase());

/** A column for each question that was asked beyond those, by its key. */
function questionsOf(fields: readonly Partial<FormField>[]): Map<string, string> {
  const columns = new Map<string, string>();
  for (const field of fields) {
    const key = sentKey(text(field?.key) || text(field?.label));
    if (key && !alwaysAsked.includes(key) && !columns.has(key)) columns.set(key, text(field.label) || titled(key));
  }
  return columns;
}

/** What a guest answered; registrations of before hold it as lines below their note. */
function answersOf({ answers, notes }: Lead): Map<string, string> {
  if (answers) return new Map(Object.entries(answers).map(([key, said]) => [sentKey(key), text(said)]));
  const whole = text(notes);
  const blank = /\r?\n[ \t]*\r?\n/.exec(whole);
  const below = blank ? whole.slice(blank.index + blank[0].length) : '';
  const given = new Map<string, string>();
  for (const line of below.split(/\r?\n/)) {
    const [, label = '', said = ''] = /^\s*([\w -]{1,60}): ?(.*)$/.exec(line) ?? [];
    const key = sentKey(label);
    if (key && !given.has(key)) given.set(key, said.trim());
  }
  return given;
}

function statusOf({ status, attended, noShow }: Lead): string {
  if (registrationState(status) === 'waitlist') return 'Waitlist';
  return attended === true ? 'Came' : noShow || attended === false ? 'No-show' : 'Registered';
}

/** Who registered, then who waits; those who cancelled are left out. */
export function attendeeTable(guests: readonly Lead[], fields: readonly Partial<FormField>[]): AttendeeTable {
  const hasOthers = guests.some(({ answers }) => answers?.[alsoThere]);
  const questions = questionsOf(hasOthers ? [...fields, { key: alsoThere }] : fields);
  const since = ({ registeredAt, createdAt = '' }: Lead): string => registeredAt || createdAt;
  const listed = guests
    .filter(({ status }) => registrationState(status) !== 'unregistered')
    .toSorted((a, b) => Number(statusOf(a) === 'Waitlist') - Number(statusOf(b) === 'Waitlist') || since(a).localeCompare(since(b)));
  const rows = listed.map((guest) => {
    const [name, answers] = [displayName('lead', guest), answersOf(guest)];
    const { first, last } = splitName(name);
    // Badges and letters take the name alone.
    const names = [text(guest.firstName) || (last && withoutTitle(first)) || first || name, text(guest.lastName) || last];
    return [
      name,
      ...names,
      text(guest.email),
      text(guest.company),
      statusOf(guest),
      ...[...questions.keys()].map((key) => answers.get(key) ?? ''),
    ];
  });
  return { headings: [...headings, ...questions.values()], rows };
}

const colours: { readonly [status: string]: string } = { Registered: '#067647', Waitlist: '#b54708' };
const cell = 'padding:8px 12px 8px 0;border-top:1px solid #e3e8f2;font-size:13px;text-align:left;vertical-align:top';

/** The table for a mail, without the names' parts; `most` rows, and a line that counts the others. */
export function attendeeHtml({ headings: all, rows }: AttendeeTable, most = 500): string {
  const columns = all.flatMap((heading, at) => (/^(?:first|last) name$/i.test(heading) ? [] : [{ heading, at }]));
  const shown = rows.slice(0, Math.max(1, most));
  const head = columns.map(
    ({ heading }) => `<th style="${cell};font-size:11px;color:#5b6475;text-transform:uppercase">${xmlText(heading)}</th>`,
  );
  const look = (heading: string, value: string): string =>
    heading === 'Name' ? ';font-weight:600' : heading === 'Status' ? `;color:${colours[value] ?? '#5b6475'}` : '';
  const lines = shown.map((row) => {
    const cells = columns.map(({ heading, at }) => `<td style="${cell}${look(heading, row[at] ?? '')}">${xmlText(row[at] ?? '')}</td>`);
    return `<tr>${cells.join('')}</tr>`;
  });
  const left = rows.length - shown.length;
  const more = left > 0 ? `<p style="font-size:13px;color:#5b6475">and ${left} more in the attached file</p>` : '';
  return `<table style="width:100%;border-collapse:collapse"><tr>${head.join('')}</tr>${lines.join('')}</table>${more}`;
}
