import type { AnyRecord } from '#core/shared/records.ts';
import { everyAddress } from '#core/shared/header-addresses.ts';
import type { Verdict } from '../shared/privacy.ts';
import { holdsPeople } from './people.ts';
import type { Subject } from './subject.ts';

/** How deep a row is looked into and changed. */
export const deepest = 7;
/** Fields that point to a person's record. */
export const POINTS: readonly string[] = ['contactId', 'leadId', 'personId', 'recipientId', 'entityId', 'buyerRef', 'rk'];
const ADDRS = ['email', 'addr', 'contactEmail', 'toKey', 'toEmail', 'recipientEmail', 'withEmail', 'key'];
/** Rows that belong to one person. */
const OWNED = new Set([
  'scheduled_email',
  'email_track',
  'engagement_signal',
  'contact_photo',
  'timeline_hidden',
  'relay_bounce',
  'zone_share',
  'connection',
  'sync_link',
  'sync_outbox',
  'sync_conflict',
  'rec_hold',
  'brief_snooze',
  'automation_pending',
  'buyer_need',
  'find_inbox',
  'email_rule',
]);
/** Worked out from other rows, and so worked out again without the person. */
const DERIVED = new Set(['thread_summary', 'account_engagement', 'brief_dismissal', 'needs_dismiss', 'sync_plan', 'merge_rejection']);
/** What only the user can decide on, with the reason. */
export const REVIEW: Readonly<Record<string, string>> = {
  dues_payment: 'Payments may have to stay in your books.',
  document: 'These files mention the person but are filed on another record.',
};
/** Written by people, who call others by their names. */
export const NAME_TABLES: ReadonlySet<string> = new Set([
  'note',
  'activity',
  'opportunity',
  'journal',
  'corp_journal',
  'transcript',
  'thread_summary',
  'account_brief',
  'room_chat',
  'prospect_room',
]);

interface Mentions {
  id?: boolean;
  email?: boolean;
  name?: boolean;
}

function look(value: unknown, subject: Subject, found: Mentions, depth: number): void {
  if (typeof value === 'string') {
    if (subject.ids.has(value)) found.id = true;
    else if (subject.hasAddress(value)) found.email = true;
    else if (value.length >= 5 && subject.hasName(value)) found.name = true;
  } else if (Array.isArray(value)) {
    if (depth < deepest) for (const one of value) look(one, subject, found, depth + 1);
  } else if (value && typeof value === 'object' && depth < deepest) {
    for (const [key, one] of Object.entries(value)) {
      if (key === 'vec') continue;
      if (subject.ids.has(key)) found.id = true;
      if (subject.emails.has(key.toLowerCase())) found.email = true;
      look(one, subject, found, depth + 1);
    }
  }
}
export function touches(row: object, subject: Subject): Mentions {
  const found: Mentions = {};
  look(row, subject, found, 0);
  return found;
}

export const addressesIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value.map(String).join(', ') : String(value ?? '')).toLowerCase().match(everyAddress) ?? [];

const isOut = ({ dir, direction = '' }: AnyRecord): boolean => String(dir || direction).startsWith('out');
const pointsAt = (row: AnyRecord, { ids }: Subject): boolean => POINTS.some((field) => ids.has(String(row[field] ?? '')));

/** Whether a row stands with somebody else of the same name. */
export const isOfNamesake = (row: AnyRecord, { ofNamesakes }: Subject): boolean =>
  ofNamesakes.size > 0 &&
  ['id', 'companyId', 'partnerId', 'contactIds', ...POINTS].some((field) => [row[field]].flat().some((id) => ofNamesakes.has(String(id))));

function mailParties(row: AnyRecord): { from: string[]; all: string[] } {
  const from = [row['from'], row['fromAddr'], !isOut(row) && row['addr']].flatMap((value) => addressesIn(value || ''));
  const to = [row['addr'], row['to'], row['cc'], row['bcc'], row['email'], row['contactEmail']].flatMap(addressesIn);
  return { from, all: [...from, ...to] };
}

const isOnPerson = ({ entityType, entityId }: AnyRecord, { ids }: Subject): boolean =>
  holdsPeople(entityType) && ids.has(String(entityId ?? ''));

type Judge = (row: AnyRecord, subject: Subject, own: ReadonlySet<string>) => Verdict | undefined;

/** A mail that never left is deleted, and of any other the words. */
const mailVerdict =
  (ofOutbox: boolean): Judge =>
  (row, subject, own) => {
    const { from, all } = mailParties(row);
    const theirs = (address: string): boolean => subject.emails.has(address);
    const isBetween = all.some(theirs) && all.every((address) => theirs(address) || own.has(address));
    if (!pointsAt(row, subject) && !from.some(theirs) && !isBetween) return 'scrub';
    const went = row['messageId'] || /^(sent|delivered)$/i.test(String(row['status'] ?? ''));
    return ofOutbox && !went ? 'delete' : 'blank';
  };

const noteVerdict: Judge = (row, subject) => {
  const { ids } = subject;
  if (isOnPerson(row, subject) || (!row['entityType'] && ids.has(String(row['entityId'] ?? '')))) return 'delete';
  const isTheirs = ids.has(String(row['contactId'] ?? '')) && (row['system'] || row['sequenceId'] || !row['companyId']);
  return isTheirs ? 'delete' : 'scrub';
};

const activityVerdict: Judge = (row, subject) => {
  const { ids } = subject;
  const others = [row['contactIds'] ?? []].flat().filter((id) => id && !ids.has(String(id)));
  const isTheirs = ids.has(String(row['contactId'] ?? '')) && !others.length && !row['companyId'];
  return isOnPerson(row, subject) || isTheirs ? 'delete' : 'scrub';
};

const journalVerdict: Judge = (row, { emails }) => {
  const about = (row['entityRef'] as { email?: unknown } | null | undefined)?.email;
  return emails.has(String(about ?? '').toLowerCase()) ? 'blank' : 'scrub';
};

/** A page that was clipped may be the person's own profile, whose address names them as well. */
const clipVerdict: Judge = (row, { ids }) => {
  const profileOf = (row['personEnrich'] as { contactId?: unknown } | null | undefined)?.contactId;
  return ids.has(String(profileOf ?? '')) ? 'delete' : 'scrub';
};

function ownedVerdict(row: AnyRecord, subject: Subject): Verdict {
  const to = [row['to'] ?? []].flat().map((one) => String(one).toLowerCase());
  const isTheirs =
    pointsAt(row, subject) ||
    subject.ids.has(row.id) ||
    ADDRS.some((field) => subject.emails.has(String(row[field] ?? '').toLowerCase())) ||
    (to.length > 0 && to.every((address) => subject.emails.has(address)));
  return isTheirs ? 'delete' : 'scrub';
}

/** A change that waits for colleagues. That they are to delete the person as well still goes out. */
const waitingVerdict: Judge = (row, { ids }) => {
  const { k, rid, a, b } = Object(row['change']) as { readonly [field: string]: unknown };
  if (k === 'del' || k === 'unlink') return undefined;
  return [rid, a, b].some((id) => ids.has(String(id))) ? 'delete' : 'scrub';
};

const judges = new Map<string, Judge>([
  ['rec_outbox', waitingVerdict],
  ['note', noteVerdict],
  ['activity', activityVerdict],
  ['document', (row, subject) => (isOnPerson(row, subject) ? 'delete' : 'review')],
  ['email', mailVerdict(false)],
  ['email_send', mailVerdict(true)],
  ['journal', journalVerdict],
  ['corp_journal', journalVerdict],
  ['clip', clipVerdict],
]);

/** What an erase does with a row; nothing for one that doesn't concern the person. */
export function verdictOn(table: string, row: AnyRecord, subject: Subject, own: ReadonlySet<string>): Verdict | undefined {
  if (row['erased'] === true) return undefined;
  const mentions = touches(row, subject);
  const isMeant = mentions.id || mentions.email;
  if (holdsPeople(table)) return subject.ids.has(row.id) ? 'delete' : isMeant ? 'scrub' : undefined;
  // The history of what people wrote calls them by the same names.
  const written = table === 'audit_log' ? String(row['entityType'] ?? '') : table;
  if (!isMeant && !(mentions.name && NAME_TABLES.has(written) && !isOfNamesake(row, subject))) return undefined;
  const judge = judges.get(table);
  if (judge) return judge(row, subject, own);
  if (Object.hasOwn(REVIEW, table)) return 'review';
  if (DERIVED.has(table)) return 'delete';
  return OWNED.has(table) ? ownedVerdict(row, subject) : 'scrub';
}
