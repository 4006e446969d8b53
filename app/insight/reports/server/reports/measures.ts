import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { customers, wall } from '#mail/filing/server/door.ts';
import { allMail } from '#mail/mailbox/server/door.ts';
import { timeOf, type AnyMail } from '#mail/mailbox/shared/message.ts';
import type { FieldsByType } from '#book/records/shared/columns.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { addressFields } from '#book/contacts/shared/other-addresses.ts';
import { isAmongUs } from '#book/notes/shared/activity.ts';
import { workTracks } from '#outreach/tracking/server/door.ts';
import { opensAndClicks, type TrackedSend } from '#outreach/tracking/shared/engagement.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import {
  _gather,
  _resolveNam,
  arrangeMails,
  fileItems,
  groupInSteps,
  isInbound,
  mailsWith,
  once,
  type Addressed,
  type ArrangedMails,
  type Filed,
  type Item,
  type MailItem,
} from './filed-items.ts';

const activity = ['emailsSent', 'repliesReceived', 'callsBooked', 'emailOpens', 'emailClicks'];
/** What a report can count for each account or person. */
export const measured: FieldsByType = { company: ['contactsCount', 'accountType', 'nam', ...activity], contact: activity };
/** The fields of a row that counting needs. */
export const usedToMeasure: readonly string[] = ['companyId', 'partnerId', 'companyUrl', 'url', 'nam', ...addressFields];

export interface Tracked extends TrackedSend {
  token?: string;
}
export interface Tracks {
  byContact: ReadonlyMap<string, Tracked[]>;
  byAddress: ReadonlyMap<string, Tracked[]>;
}

/** The tracked mails of some people that a person opened, and those with a click. */
export function _trkOpensClicks(
  { byContact, byAddress }: Tracks,
  contactIds: readonly string[],
  addresses: readonly string[],
): { opens: number; clicks: number } {
  const found = [
    ...contactIds.flatMap((id) => byContact.get(id) ?? []),
    ...addresses.flatMap((address) => byAddress.get(address.toLowerCase()) ?? []),
  ];
  const tracked = once(found, ({ id, token }) => id || token);
  const { opens, clicks } = opensAndClicks(tracked);
  return { opens, clicks };
}

interface Person extends Addressed {
  companyId?: string;
  partnerId?: string;
  nam?: string;
}
interface Evidence {
  mails: ArrangedMails;
  calls: Filed<Item>;
  tracks: Tracks;
  counts(mail: MailItem, account: string): boolean;
}
interface Wanted {
  counted: readonly string[];
  /** The days whose mails and calls count. */
  isInWindow(date: unknown): boolean;
  /** Leaves out what passed between the private mailbox and somebody without an account. */
  isForWork?: boolean;
}

/** Counts what happened for each row, a company or a contact, and who manages it. */
export async function addMeasures(
  app: App,
  type: string,
  rows: AnyRecord[],
  { counted, isInWindow, isForWork = false }: Wanted,
): Promise<void> {
  const needsEvidence = counted.some((field) => activity.includes(field));
  const evidence = needsEvidence ? await gatherEvidence(app, isInWindow, isForWork) : undefined;
  const known = ['companyId', 'nam', ...(needsEvidence ? addressFields : [])];
  const contacts: Person[] = type === 'company' ? await app.use(recordRows).read('contact', known) : [];
  const peopleOf = await groupInSteps(contacts, ({ companyId }) => companyId);
  const customerIds = counted.includes('accountType') ? await app.use(customers).ids() : undefined;
  await eachInSteps(rows, (row) => {
    if (customerIds) row['accountType'] = customerIds.has(row.id) ? 'customer' : 'prospect';
    const company = type === 'company' ? { id: row.id, domain: ownDomain(row['companyUrl'] || row['url']) } : undefined;
    const people = company ? (peopleOf.get(row.id) ?? []) : [row as Person];
    if (evidence) Object.assign(row, countFor(evidence, people, company));
    if (company)
      Object.assign(row, {
        contactsCount: people.length,
        nam: _resolveNam(
          row['nam'],
          people.map(({ nam }) => nam),
        ),
      });
  });
}

/** Every company or contact, with what was ever counted for it of these fields. */
export async function measureAll(app: App, type: Table, counted: readonly string[]): Promise<AnyRecord[]> {
  const rows = await app.use(recordRows).read(type, usedToMeasure);
  await addMeasures(app, type, rows, { counted, isInWindow: () => true });
  return rows;
}

function countFor({ mails, calls, tracks, counts }: Evidence, people: Person[], company?: { id: string; domain: string }): object {
  const ids = people.map(({ id }) => id);
  const account = company?.id || people[0]?.companyId || people[0]?.partnerId || '';
  const all = mailsWith(mails, people, company).filter((mail) => counts(mail, account));
  const repliesReceived = all.filter(isInbound).length;
  const { opens, clicks } = _trkOpensClicks(
    tracks,
    ids,
    people.map(({ email }) => email ?? ''),
  );
  const sentAt = all.flatMap((mail) => (isInbound(mail) ? [] : timeOf(mail as AnyMail)));
  const lastEmailed = sentAt.reduce((last, at) => (at > last ? at : last), '');
  return {
    ...(lastEmailed && { lastEmailed }),
    emailsSent: all.length - repliesReceived,
    repliesReceived,
    callsBooked: _gather(calls, company?.id ?? '', ids).length,
    emailOpens: opens,
    emailClicks: clicks,
  };
}

async function gatherEvidence(app: App, isInWindow: (date: unknown) => boolean, isForWork: boolean): Promise<Evidence> {
  const isOfWork = isForWork && (await app.use(wall).mailOf('work'));
  const { read } = app.use(recordRows);
  const mails: MailItem[] = [];
  await eachInSteps(
    (await app.use(allMail)._allMailRows()) as (MailItem & { sentAt?: string; date?: string; createdAt?: string; subject?: string })[],
    (mail) => {
      // An absence note or a newsletter is nobody's answer.
      if (isInWindow(mail.sentAt || mail.date || mail.createdAt) && (!isInbound(mail) || isWritten(mail))) mails.push(mail);
    },
  );
  const meetingFields = ['companyId', 'contactId', 'contactIds', 'meetingStart', 'createdAt', 'activityType', 'type', 'internal'];
  const booked = (await read('activity', meetingFields)).filter(
    (one) => one['meetingStart'] && isInWindow(one['createdAt']) && !isAmongUs(one),
  );
  // One that tags several people is a call with each of them.
  const calls = booked.flatMap((one) => {
    const people = new Set([String(one['contactId'] ?? ''), ...(String(one['contactIds'] ?? '').match(/[^\s"[\],]+/g) ?? [])]);
    return [...people].map((contactId) => ({ ...one, contactId }));
  });
  const allTracked: (Tracked & { id: string })[] = await read(tableName('email_track'), [
    'token',
    'contactId',
    'toKey',
    'openCount',
    'clickCount',
    'clickSuspect',
    'sentAt',
    'firstOpenAt',
    'lastOpenAt',
    'accountEmail',
  ]);
  const tracked = isForWork ? await workTracks(app, allTracked) : allTracked;
  return {
    counts: (mail, companyId) => !isOfWork || isOfWork({ accountEmail: mail.accountEmail, companyId }, isInbound(mail) ? 'in' : 'out'),
    mails: await arrangeMails(mails),
    calls: await fileItems(calls as Item[]),
    tracks: {
      byContact: await groupInSteps(tracked, ({ contactId }) => contactId),
      byAddress: await groupInSteps(tracked, ({ toKey }) => toKey?.toLowerCase()),
    },
  };
}
