// What the row of an account tells on a page: its deals, meetings, people and words, and what its reader did there.
import type { App } from '#core/server/app.ts';
import { _acctPartners } from '#book/companies/server/door.ts';
import { isInactive, noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import { isOpen, listedCloseDay } from '#book/deals/shared/stages.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _acctEng } from '#outreach/engagement/server/door.ts';
import type { PageView } from '#outreach/engagement/shared/account-engagement.ts';
import { workZoneHelpers } from '#zones/hub/server/door.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { ReaderTodo, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { WorkAccount, WorkFact, WorkTodo } from '#zones/hub/shared/work.ts';
import { closedOf, countsOf, dealName, inOrder, settled, stageSince } from '../../shared/account-rows.ts';
import { momentOf } from '../../shared/meetings.ts';
import { mostAhead, mostHeld } from '../../shared/differences.ts';
import { amountOf, recentWin } from '../../shared/rules.ts';
import { cleanDeal, dealOf, withRecord } from '../../shared/sections/deal-card.ts';
import { opening } from '../../shared/sections/lines.ts';
import { noteParts } from '../../shared/sections/log.ts';
import { isOfPage } from '../../shared/from-reader.ts';
import type { AccountFacts, Composing, PageAccount } from '../door.ts';
import { stepsOfCalls } from './offers.ts';
import { isClosedTask } from '../closed-task.ts';
import { isWritten, notesFor } from './sections.ts';

const mostOpps = 6;
const mostContacts = 40;

/** The part of a row that the deals tell. */
function standingOf({ opps }: AccountFacts, now: number, noMoney: boolean): Partial<WorkAccount> {
  const deals = inOrder(opps);
  const lead = deals.find(isOpen);
  const won = recentWin(opps, now);
  const money = (deal: { amount?: unknown }): number => (noMoney ? 0 : amountOf(deal));
  return {
    ...(lead && {
      stage: cut(lead.stage, 40),
      amount: money(lead),
      closeDate: cut(lead.closeDate, 10),
      stageSince: stageSince(lead),
    }),
    deals: opps.length,
    opps: deals.slice(0, mostOpps).map((deal) => ({
      id: deal.id,
      name: dealName(deal),
      stage: cut(deal.stage, 40),
      amount: money(deal),
      closeDate: listedCloseDay(deal),
    })),
    ...(won && {
      headline: 'won',
      wonDeal: dealName(won),
      wonAt: closedAt(won),
      ...(lead && { openNext: { name: dealName(lead), stage: cut(lead.stage, 40) } }),
    }),
    closed: closedOf(opps, now, noMoney),
  };
}

function meetingsOf({ meetings }: AccountFacts, now: number): Partial<WorkAccount> {
  const upcoming = meetings
    .filter(({ done, at }) => !done && momentOf(at) >= now - 3_600_000)
    .sort((a, b) => momentOf(a.at) - momentOf(b.at));
  const shown = ({ at, label }: { at: string; label: string }): { at: string; label: string } => ({ at, label: cut(label, 120) });
  return {
    ...(upcoming[0] && { next: upcoming[0].at, nextLabel: cut(upcoming[0].label, 120) }),
    upcoming: upcoming.slice(0, mostAhead).map(shown),
    held: meetings
      .filter(({ done }) => done)
      .toReversed()
      .slice(0, mostHeld)
      .map(shown),
  };
}

/** A task that the reader keeps on the page. */
export function todoRow({ id, key, text, due, cid, by }: ReaderTodo, account?: string): WorkTodo {
  return { id, ...(key && { key }), text, due, cid, ...(account !== undefined && { account }), by, own: true };
}

/** What the seller makes of the deal that matters most, and why. */
async function dealCard(app: App, account: PageAccount, partners: readonly { name: string }[]): Promise<WorkAccount['deal']> {
  const { opps, contacts } = account.facts;
  const lead = opps.filter(isOpen).toSorted((a, b) => amountOf(b) - amountOf(a))[0] ?? recentWin(opps, app.now());
  const card = dealOf(lead, lead && (await app.use(workZoneHelpers)._wzDealRating(lead)), app.now());
  return cleanDeal(card && withRecord(card, { contacts, partners, account: account.name }));
}

/** The account above it. */
function relatedTo({ store }: App, { company }: AccountFacts): WorkFact[] {
  const parent = store.get('company', company.parentCompanyId ?? '');
  return parent ? [{ title: displayName('company', parent), text: 'The company that it belongs to' }] : [];
}

/** The facts beside the sections: a line each. */
function asides(
  app: App,
  { facts }: PageAccount,
  { zone, forPartner }: Composing,
  partners: readonly { name: string; url?: string; type?: string }[],
  engaged: PageView | null,
): Partial<WorkAccount> {
  const { mails, meetings } = facts;
  const isMeetingAhead = meetings.some(({ done }) => !done);
  const notes = notesFor(facts, { includeInternal: zone.includeInternal, forPartner }).filter((note) => !note.system && isWritten(note));
  const newest = notes.toSorted((a, b) => (b.date || b.createdAt || '').localeCompare(a.date || a.createdAt || ''));
  const lists: { [field in 'prep' | 'mailTop' | 'noteTop' | 'partners' | 'engagement' | 'related']: WorkFact[] } = {
    engagement: engaged ? [{ title: `${engaged.score} of 10 — ${engaged.label}`, text: engaged.compare }] : [],
    related: forPartner ? [] : relatedTo(app, facts),
    prep: isMeetingAhead
      ? stepsOfCalls(facts, app.now())
          .slice(0, 3)
          .map(({ title, at, steps }) => ({ title: `Agreed: ${cut(title, 120)}`, at, text: steps.map(({ text }) => text).join('\n') }))
      : [],
    mailTop: forPartner
      ? []
      : mails
          .slice(0, 3)
          .map(({ subject, at, summary }) => ({ title: cut(subject, 160) || '(no subject)', at, text: opening(summary, 220) })),
    noteTop: newest.slice(0, 3).map((note) => {
      const { title, text } = noteParts({ title: note.title, full: textOf(note) });
      // Most notes have no title, and the mails about them name them by it.
      return { ...(title ? { title, text: opening(text, 220) } : { title: opening(text, 220) }), at: note.date || note.createdAt };
    }),
    partners: forPartner ? [] : partners.map(({ name, url, type }) => ({ title: name, url, text: type })),
  };
  return Object.fromEntries(Object.entries(lists).filter(([, facts_]) => facts_.length));
}

/** What the reader did on the account themself, as the record holds it. */
function readersPart(app: App, { cid, facts }: PageAccount, zone: WorkZone): Partial<WorkAccount> {
  const { todos = [], proposals = [], drops = [] } = zone;
  const own = facts.notes.filter((note) => isOfPage(note, zone));
  // Who only opened a chat with their rep has talked to no customer yet.
  const logged = facts.activities.filter((one) => one.notes && isOfPage(one, zone));
  return {
    todos: todos.filter((one) => one.cid === cid && !one.done).map((one) => todoRow(one)),
    notes: own
      .toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''))
      .slice(0, 30)
      .map((note) => ({ id: note.id, text: cut(textOf(note), 4000), by: note.readerName, at: note.date || note.createdAt })),
    logs: logged.slice(-30).map((one) => ({
      who: one.talkedTo,
      channel: one.activityType,
      text: cut(one.notes, 4000),
      at: one.date,
      by: one.readerName,
    })),
    proposals: proposals
      .filter((one) => one.cid === cid)
      .slice(-12)
      .map((one) => settled(one, facts.opps, isClosedTask(app)))
      .map(({ id, oppId, deal, stage, closeDate, note, by, at, status }) => ({
        id,
        oppId,
        deal,
        stage,
        closeDate,
        note,
        by,
        at,
        status,
      })),
    drops: drops.filter((one) => one.cid === cid).map(({ h, name, size, at, saved }) => ({ h, name, size, at, saved })),
  };
}

/** All that the row tells but the sections, which are blocks of their own. */
export async function rowTold(
  app: App,
  account: PageAccount,
  page: Composing,
  offered: readonly WorkTodo[],
): Promise<Partial<WorkAccount>> {
  const { facts, cid } = account;
  const zone = page.zone as WorkZone;
  const partners = await app
    .use(_acctPartners)
    .forAccount(cid, { toOthers: true })
    .catch(() => []);
  const own = readersPart(app, account, zone);
  const engaged = page.forPartner ? null : await app.use(_acctEng).forZone(cid);
  return {
    ...standingOf(facts, page.now, page.forPartner),
    ...meetingsOf(facts, page.now),
    ...own,
    ...asides(app, account, page, partners, engaged),
    counts: countsOf(facts),
    ...(!page.forPartner && { deal: await dealCard(app, account, partners) }),
    todos: [...(own.todos ?? []), ...offered],
    contacts: facts.contacts
      .toSorted((a, b) => Number(isInactive(a)) - Number(isInactive(b)))
      .slice(0, mostContacts)
      .map((one) => ({
        name: displayName('contact', one),
        title: isInactive(one) ? noLongerThere : firstText(one, 'jobTitle', 'title'),
        email: one.email ?? '',
        photo: firstText(one, 'photo', 'photoUrl'),
      })),
  };
}
