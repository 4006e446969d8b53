// What the book holds on an account, read once for all the pages that show it.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { _acctPartners } from '#book/companies/server/door.ts';
import { deals } from '#book/deals/server/door.ts';
import { isAmongUs } from '#book/notes/shared/activity.ts';
import { isInternalMeeting } from '#book/notes/shared/scope.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { workZoneHelpers, zoneMaterial } from '#zones/hub/server/door.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { isOfPage } from '../shared/from-reader.ts';
import { meetingRows, withoutPhoneCalls, type MeetingRow } from '../shared/meetings.ts';
import { othersThan, tells, without, type AboutAccount } from '../shared/other-partners.ts';
import { isForPartner } from '../shared/rules.ts';
import type { AccountFacts } from './door.ts';

const hour = 3_600_000;
/** Mail costs the most to read, and what arrives may wait for the next sweep on a timer. */
const mailKeptMs = 14 * 60_000;
const mostCalls = 60;
/** A meeting that has just begun is not held yet. */
const runningMs = hour;

type Mails = Pick<AccountFacts, 'threads' | 'mails'>;

export interface FactsReader {
  /** A pass over many pages keeps what it has read in `known`; with `fresh` the mail is read anew too. */
  of(cid: string, known: Map<string, Promise<AccountFacts | undefined>>, fresh?: boolean): Promise<AccountFacts | undefined>;
}
export const factsReader: Service<FactsReader> = service('the facts of accounts on Work Zones');

/** What the readers of other pages wrote is nothing for a partner: it may be another partner's, or about them. */
function ofOtherPages({ notes, activities }: AccountFacts, zone: WorkZone): string[] {
  return [...notes, ...activities].flatMap((one) => (one.readerName && !isOfPage(one, zone) ? one.id : []));
}

/** What the user keeps from their colleagues: records, what is written about them, and the calls that it tells of. */
function keptToSelf({ opps, contacts, notes, activities }: AccountFacts): string[] {
  const kept = new Set([...opps, ...contacts].flatMap(({ id, teamSyncOff }) => (teamSyncOff ? id : [])));
  const isKept = (one: (typeof activities | typeof notes)[number]): boolean =>
    one.teamSyncOff === true || ['entityId', 'contactId', 'opportunityId', 'oppId'].some((field) => kept.has(firstText(one, field)));
  const meetings = activities.filter(isKept);
  // What was said in one of them is filed on the account.
  const said = new Set(meetings.map(({ id }) => id));
  const written = notes.filter((note) => isKept(note) || said.has(note.activityId ?? ''));
  return [...kept, ...[...meetings, ...written].flatMap(({ id, transcriptId }) => [id, transcriptId ?? id])];
}

function meetingsOf({ activities, calls }: Pick<AccountFacts, 'activities' | 'calls'>, now: number): MeetingRow[] {
  return withoutPhoneCalls(meetingRows(activities, now, runningMs), calls);
}

/** The account without these notes, activities, calls, deals and people. */
export function leaveOut(facts: AccountFacts, left: ReadonlySet<string>, now: number): AccountFacts {
  if (!left.size) return facts;
  const stays = ({ id }: { id: string }): boolean => !left.has(id);
  const activities = facts.activities.filter(stays);
  const calls = facts.calls.filter(({ id, txId }) => !left.has(id) && !left.has(txId));
  return {
    ...facts,
    opps: facts.opps.filter(stays),
    contacts: facts.contacts.filter(stays),
    activities,
    calls,
    meetings: meetingsOf({ activities, calls }, now),
    notes: facts.notes.filter(stays),
  };
}

/** What tells of another partner; a call's words themselves are not on the page. */
function ofOthers({ notes, activities, calls }: AccountFacts, others: RegExp): string[] {
  const told = calls.map(({ id, subject, summary, text }) => ({ id, subject, summary, text }));
  return [...notes, ...activities, ...told].flatMap((one) => (tells(one, others) ? one.id : []));
}

function aboutOf({ company, opps, notes, activities, brief }: AccountFacts): AboutAccount {
  const texts = [company.companyDescription, company.companyIndustry, ...opps.flatMap(({ name, product }) => [name, product])];
  return {
    account: firstText(company, 'companyName', 'name'),
    about: texts.filter(Boolean).join(' '),
    written: () => JSON.stringify([notes, activities, brief]),
  };
}

/** The account as this page may tell of it. */
export async function factsFor(known: AccountFacts, zone: WorkZone, { use, now }: App): Promise<AccountFacts> {
  const { company } = known;
  const isPartners = isForPartner(zone);
  const others = isPartners && othersThan(zone, await use(_acctPartners).forAccount(company.id, { all: true }), aboutOf(known));
  const facts = others
    ? {
        ...known,
        company: { ...company, accountTeam: without(company.accountTeam, others) },
        brief: without(known.brief, others),
        opps: known.opps.map((deal) => without(deal, others)),
        others,
      }
    : known;
  const left = new Set([
    ...keptToSelf(facts),
    ...(isPartners ? ofOtherPages(facts, zone) : []),
    ...(others ? ofOthers(facts, others) : []),
  ]);
  return leaveOut(facts, left, now());
}

export function makeFactsReader(app: App): FactsReader {
  const { store } = app;
  const kept = new Map<string, { at: number; mails: Mails }>();

  async function mailsOf(cid: string, fresh?: boolean): Promise<Mails> {
    const before = kept.get(cid);
    if (!fresh && before && Math.abs(app.now() - before.at) < mailKeptMs) return before.mails;
    const conversations = await app.use(zoneMaterial)._roomEntityEmails('company', cid);
    const { digestOf } = app.use(workZoneHelpers);
    const mails: Mails = {
      mails: conversations.map(digestOf),
      // The words of the messages would fill the memory, and no page shows them.
      threads: conversations.map(({ msgs }) => ({ msgs: msgs.map(({ at, dir }) => ({ at, dir })) })),
    };
    for (const [other, { at }] of kept) if (app.now() - at > 2 * mailKeptMs) kept.delete(other);
    kept.set(cid, { at: app.now(), mails });
    return mails;
  }

  async function read(cid: string, fresh?: boolean): Promise<AccountFacts | undefined> {
    const company = store.get('company', cid);
    if (!company) return undefined;
    const about = { entityId: [cid], companyId: [cid] };
    const { domains } = _ownMailIdentity(app.loadConfig());
    const confirmed = async <One extends object>(found: Promise<One[]>): Promise<One[]> =>
      (await found).filter((one) => !isUnderReview(one));
    const [opps, contacts, activities, notes, calls, mails] = await Promise.all([
      confirmed(store.find('opportunity', { companyId: cid })).then((all) =>
        Promise.all(all.map(async (deal) => ({ ...deal, changedAt: await app.use(deals).changedAt(deal) }))),
      ),
      confirmed(store.find('contact', { companyId: cid })),
      // Those that are marked as such stay for the tasks among them.
      confirmed(store.findAny('activity', about)).then((all) => all.filter((one) => isAmongUs(one) || !isInternalMeeting(one, domains))),
      confirmed(store.findAny('note', about)),
      app
        .use(zoneMaterial)
        ._roomEntityCalls('company', cid)
        .catch(() => []),
      mailsOf(cid, fresh).catch((): Mails => ({ mails: [], threads: [] })),
    ]);
    const meetings = meetingsOf({ activities, calls }, app.now());
    const touches = [
      ...mails.mails.map(({ at }) => at),
      ...calls.map(({ at }) => at),
      ...notes.filter(({ system }) => !system).map(({ date, createdAt }) => date || createdAt),
      ...meetings.filter(({ done }) => done).map(({ at }) => at),
    ];
    const past = touches.filter((at): at is string => Boolean(at) && Date.parse(at!) <= app.now());
    return {
      company,
      brief: store.get('account_brief', briefIdOf(cid)),
      opps,
      contacts,
      activities,
      meetings,
      calls: calls.slice(0, mostCalls),
      notes,
      ...mails,
      lastAt: past.reduce((last, at) => (Date.parse(at) > (Date.parse(last) || 0) ? at : last), ''),
    };
  }

  return {
    of(cid, known, fresh) {
      const found = known.get(cid) ?? read(cid, fresh);
      known.set(cid, found);
      return found;
    },
  };
}
