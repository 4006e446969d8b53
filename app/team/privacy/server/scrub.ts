import type { AnyRecord } from '#core/shared/records.ts';
import type { Subject } from './subject.ts';
import { deepest, POINTS } from './verdict.ts';

/** Fields that describe the person to whom a pointer of the same row leads. */
const SIBLINGS = new Set(
  'contactName contactEmail contactPhone contactTitle leadName personName recipientName toName who entityName'.split(' '),
);
/** What leaves the list or object that holds it. */
const gone = Symbol('gone');

const holds = (set: ReadonlySet<string>, value: unknown): boolean => typeof value === 'string' && set.has(value);
const isAddress = ({ emails }: Subject, value: unknown): boolean => typeof value === 'string' && emails.has(value.toLowerCase());

/** An entry that stands for the person, such as a guest or a recipient. */
function isPerson(value: unknown, subject: Subject): boolean {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return false;
  const entry = value as { readonly [field: string]: unknown };
  return (
    ['id', 'contactId', 'leadId', 'personId'].some((field) => holds(subject.ids, entry[field])) ||
    ['email', 'address', 'addr'].some((field) => isAddress(subject, entry[field]))
  );
}

function scrubList(list: unknown[], subject: Subject, depth: number): unknown[] {
  const others = list.filter((one) => !holds(subject.ids, one) && !isAddress(subject, one) && !isPerson(one, subject));
  return depth < deepest ? others.map((one) => scrub(one, subject, depth + 1)).filter((one) => one !== gone) : others;
}

function scrubObject(object: object, subject: Subject, depth: number): object {
  const entries = Object.entries(object);
  const isTop = depth === 0;
  const pointsAtThem = isTop && POINTS.some((field) => holds(subject.ids, (object as AnyRecord)[field]));
  /** The words beside a reference: `buyer` of `buyerRef`. */
  const namesThem = (key: string): boolean => isTop && holds(subject.ids, (object as AnyRecord)[`${key}Ref`]);
  const kept: [string, unknown][] = [];
  for (const [key, value] of entries) {
    if (key === 'vec' || depth >= deepest || (isTop && key === 'id')) kept.push([key, value]);
    else if (!subject.ids.has(key) && !subject.emails.has(key.toLowerCase()) && !(pointsAtThem && SIBLINGS.has(key)) && !namesThem(key)) {
      const left = scrub(value, subject, depth + 1);
      if (left !== gone) kept.push([key, left]);
      else if (isTop) kept.push([key, '']);
    }
  }
  return Object.fromEntries(kept);
}

function scrub(value: unknown, subject: Subject, depth: number): unknown {
  if (typeof value === 'string') {
    if (subject.ids.has(value)) return gone;
    return value.length < 5 ? value : subject.without(value);
  }
  if (Array.isArray(value)) return scrubList(value, subject, depth);
  if (!value || typeof value !== 'object') return value;
  return depth > 0 && isPerson(value, subject) ? gone : scrubObject(value, subject, depth);
}

/** The row with the person taken out of it. */
export function scrubDeep(row: AnyRecord, subject: Subject): AnyRecord {
  return scrubObject(row, subject, 0) as AnyRecord;
}

/** Whether an entry of a list, or what stands under a key, is the person's. */
const isTheirs = (entry: unknown, subject: Subject): boolean =>
  holds(subject.ids, entry) || isAddress(subject, entry) || isPerson(entry, subject);

/** The history of changes keeps a list as its JSON text, a long one cut short: of that, nothing is left. */
function parsed(value: unknown): unknown {
  if (typeof value !== 'string' || !/^(?:\{"|\[[{"])/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return '';
  }
}

/** By which keys of its own a record knows people, such as the readers of a page: the person's, and those of others. */
interface OwnKeys {
  theirs: Set<string>;
  others: Set<string>;
}
function addKeys(keys: OwnKeys, given: unknown, subject: Subject, depth = 0): void {
  const value = parsed(given);
  if (!value || typeof value !== 'object' || depth >= deepest) return;
  const entries = Object.entries(value);
  const people = depth > 0 && !Array.isArray(value) && entries.every(([, one]) => one && typeof one === 'object') ? entries : [];
  if (people.some(([, one]) => isPerson(one, subject)))
    for (const [key, one] of people) (isPerson(one, subject) ? keys.theirs : keys.others).add(key);
  for (const [, one] of entries) addKeys(keys, one, subject, depth + 1);
}

interface Alone {
  subject: Subject;
  keys: OwnKeys;
}

function alone(value: unknown, of: Alone, depth: number): unknown {
  const { subject, keys } = of;
  const inText = parsed(value);
  if (inText !== value) return inText && JSON.stringify(alone(inText, of, depth + 1));
  if (!value || typeof value !== 'object' || depth >= deepest) return value;
  if (Array.isArray(value)) {
    const isUnder = (set: ReadonlySet<string>, one: unknown): boolean => holds(set, Object(one).ref);
    const theirs = value.filter((one) => isTheirs(one, subject) || isUnder(keys.theirs, one));
    return (theirs.length ? theirs : value.filter((one) => !isUnder(keys.others, one))).map((one) => alone(one, of, depth + 1));
  }
  const entries = Object.entries(value);
  const theirs = entries.filter(([key]) => subject.ids.has(key) || subject.emails.has(key.toLowerCase()));
  const left = theirs.length ? theirs : entries.filter(([key]) => depth === 0 || !keys.others.has(key));
  return Object.fromEntries(left.map(([key, one]) => [key, alone(one, of, depth + 1)]));
}

/**
 * The row with the person alone on its lists: who was imported or enrolled with them is not theirs to read. A row of the history
 * comes with the record that was changed.
 */
export function withoutOthers(row: AnyRecord, subject: Subject, changed: AnyRecord | null): AnyRecord {
  const keys: OwnKeys = { theirs: new Set(), others: new Set() };
  for (const one of [row, changed]) addKeys(keys, one, subject);
  return alone(row, { subject, keys }, 0) as AnyRecord;
}

/** What an emptied row keeps: its place in time, and the marks by which its mailbox knows the message, so that it is not fetched again. */
const skeleton = new Set(
  (
    'id createdAt createdByInstallId updatedAt accountEmail dir direction kind date sentAt status companyId ' +
    'messageId graphId gmailId gmailThreadId imapUid imapMailbox imapValidity'
  ).split(' '),
);

export function emptied(table: string, row: AnyRecord, subject: Subject): AnyRecord {
  const kept = Object.fromEntries(Object.entries(row).filter(([field]) => skeleton.has(field)));
  const isMail = table === 'email' || table === 'email_send';
  return { ...scrubDeep({ ...kept, id: row.id }, subject), erased: true, ...(isMail && { inboxHidden: true }) };
}
