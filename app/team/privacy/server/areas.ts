import type { AuditChange } from '#core/shared/audit.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { localDay, localDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Area, HeldRow, Sample, Verdict } from '../shared/privacy.ts';
import { REVIEW } from './verdict.ts';

const labels: Readonly<Record<string, string>> = {
  contact: 'Contacts',
  lead: 'Leads',
  club_member: 'Club members',
  vendor: 'Vendors',
  company: 'Companies',
  opportunity: 'Deals',
  note: 'Notes',
  activity: 'Meetings and tasks',
  email: 'Mail',
  email_send: 'Mail',
  scheduled_email: 'Mail that waits to be sent',
  document: 'Documents',
  email_track: 'Opens and clicks',
  engagement_signal: 'Opens and clicks',
  transcript: 'Calls',
  prospect_room: 'Zones',
  dues_payment: 'Payments',
  audit_log: 'History of changes',
};
const others = 'Other records';
/** An install keeps these of whatever colleagues shared with it. */
export const isTraceOfShared = ({ label }: Pick<Area, 'label'>): boolean => label === labels['audit_log'] || label === others;

/** What a table's rows are counted as, in the order in which the areas are shown. */
const order = [...new Set(Object.values(labels)), others];

export interface Areas<Row> {
  add(table: string, verdict: Verdict, row?: Row): void;
  /** Whether another row of the table's area would be kept. */
  hasRoom(table: string): boolean;
  list(): Area<Row>[];
}

export function makeAreas<Row>(most: number): Areas<Row> {
  const areas = new Map<string, Area<Row>>();
  const labelOf = (table: string): string => (Object.hasOwn(labels, table) ? labels[table]! : others);
  return {
    hasRoom: (table) => (areas.get(labelOf(table))?.rows.length ?? 0) < most,
    add(table, verdict, row) {
      const label = labelOf(table);
      const area = areas.get(label) ?? { label, delete: 0, blank: 0, scrub: 0, review: 0, rows: [] };
      areas.set(label, area);
      area[verdict] += 1;
      if (row && area.rows.length < most) area.rows.push(row);
      if (verdict === 'review' && REVIEW[table]) area.why = REVIEW[table];
    },
    list: () => order.flatMap((label) => areas.get(label) ?? []),
  };
}

/** What the journal and the history of changes tell of a record that has no name of its own, such as a note. */
function toldBy({ payload, entityRef, changes }: AnyRecord): string {
  const fields = ['subject', 'title', 'name', 'text', 'body', 'company'];
  const changed = Array.isArray(changes) ? (changes as AuditChange[]).filter(({ k }) => fields.includes(k)) : [];
  const written = Object.fromEntries(changed.map(({ k, from, to }) => [k, to || from]));
  return [payload, entityRef, written].map((told) => firstText(Object(told), ...fields)).find(Boolean) ?? '';
}

export function sampleOf(table: string, row: AnyRecord): Sample {
  const time = firstText(row, 'date', 'sentAt', 't', 'createdAt');
  const when = /^\d{12,}$/.test(time) ? localDay(new Date(Number(time))) : localDayOf(time);
  const words =
    firstText(row, 'subject', 'title', 'entityName', 'subjectOverride', 'sequenceName', 'followupName') ||
    displayName(table, row) ||
    firstText(row, 'text', 'body', 'filename') ||
    toldBy(row);
  return { ...(when && { when }), text: words.replace(/\s+/g, ' ').slice(0, 140) || 'Without a title' };
}

/** Bytes and derived values, which say nothing to a person. */
const heavy = new Set(['vec', 'thumb', 'b64', 'data', 'photo', 'rawBlocks']);
/** What lets the user alone into a live page. The copy goes to somebody outside. */
const keys = new Set(['previewKey', 'agentKey', 'zevirAgentUrl', 'sellerPagePassword']);
const longest = 20_000;

function trimmed(value: unknown): unknown {
  if (typeof value !== 'string' || value.length <= longest) return value;
  return `${value.slice(0, longest)} ... (${value.length} characters, cut)`;
}

export function trim(row: AnyRecord, verdict: Verdict): HeldRow {
  const kept = Object.entries(row).filter(([field]) => !heavy.has(field) && !keys.has(field));
  const { attachments: files, changes } = row;
  return {
    _what: verdict,
    ...Object.fromEntries(kept.map(([field, value]) => [field, trimmed(value)])),
    ...(Array.isArray(changes) && { changes: (changes as AuditChange[]).filter(({ k }) => !keys.has(k)) }),
    ...(Array.isArray(files) && {
      attachments: files.map((file: { filename?: string; name?: string; size?: number } | null) => ({
        filename: file?.filename || file?.name || '',
        size: file?.size || 0,
      })),
    }),
  };
}
