// Writes one page from the records.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { ownName } from '#core/shared/self.ts';
import { _acctPartners } from '#book/companies/server/door.ts';
import { isInactive, noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import { isOpen, listedCloseDay } from '#book/deals/shared/stages.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _acctEng } from '#outreach/engagement/server/door.ts';
import type { PageView } from '#outreach/engagement/shared/account-engagement.ts';
import { zoneDefaults } from '#zones/defaults/server/door.ts';
import { hidePrompts } from '#zones/defaults/shared/zone-defaults.ts';
import { workZoneHelpers } from '#zones/hub/server/door.ts';
import { zoneBase } from '#zones/hub/shared/addresses.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { zoneBudget } from '#zones/hub/shared/payload.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Sender, Work, WorkAccount, WorkFact, WorkTodo } from '#zones/hub/shared/work.ts';
import {
  accessOf,
  closedOf,
  countsOf,
  dealName,
  inOrder,
  listsOf,
  settled,
  stageSince,
  teamClean,
  teamOf,
  weekOf,
  type ListedZone,
} from '../../shared/account-rows.ts';
import { momentOf } from '../../shared/meetings.ts';
import { mostAhead, mostHeld, noteChanges } from '../../shared/differences.ts';
import { forPartner, withoutMoneyIn } from '../../shared/partner-rules.ts';
import { amountOf, isForPartner, kpisOf, personKey, readersOf, recentWin, statusOf, type ResolvedAccount } from '../../shared/rules.ts';
import { cleanDeal, dealOf, withRecord } from '../../shared/sections/deal-card.ts';
import { opening } from '../../shared/sections/lines.ts';
import { noteParts } from '../../shared/sections/log.ts';
import * as timeline from '../../shared/sections/timeline.ts';
import { slackOf } from '../../shared/slack.ts';
import { snapOf } from '../../shared/updates.ts';
import { isOfPage } from '../../shared/from-reader.ts';
import { tells } from '../../shared/other-partners.ts';
import type { AccountFacts, Composed, Composing, PageAccount, Pass, WorkZones } from '../door.ts';
import { factsFor, factsReader, leaveOut } from '../facts.ts';
import { offersOf, stepsOfCalls } from './offers.ts';
import { isClosedTask } from '../closed-task.ts';
import { isWritten, notesFor, type TeamBlocks } from './sections.ts';

const mostOpps = 6;
const mostContacts = 40;
const mostOfSenders = 30;

function senderOf(app: App): Sender {
  const config = app.loadConfig();
  return {
    name: ownName(config),
    email: config.userEmail ?? '',
    title: config.userTitle ?? '',
    photo: config.avatar ?? '',
    phone: config.userPhone ?? '',
    slack: slackOf(config.slackProfileUrl),
  };
}

/** The partner's website, by which their page may wear their own look. */
function partnerDomain({ store }: App, { partnerId = '', email }: WorkZone): string {
  const site = ownDomain(firstText(store.get('partner', partnerId) ?? {}, 'url', 'companyUrl', 'website', 'domain'));
  const ofMail = _domainFromEmail(email);
  return site || (isFreeMail(ofMail) ? '' : ofMail);
}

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

/** The row without what was written on this page: what its one reader did there themself is no news to them. */
function newsOf({ facts, row }: PageAccount, zone: WorkZone, now: number): WorkAccount {
  const own = [...facts.notes, ...facts.activities].filter((one) => isOfPage(one, zone));
  if (!own.length) return row;
  const times = new Set(own.map(({ date, createdAt }) => date || createdAt));
  const isNews = ({ at }: { at?: string }): boolean => !times.has(at);
  const counts = countsOf(leaveOut(facts, new Set(own.map(({ id }) => id)), now));
  return { ...row, counts, held: row.held?.filter(isNews), noteTop: row.noteTop?.filter(isNews) };
}

interface Joined {
  into: ReadonlySet<string>;
  mergedUntil?: string | undefined;
}
/** Those into which others were merged since the page went up, or was last found unchanged by a merge. */
async function joinedSince({ store }: App, zone: WorkZone, accounts: readonly PageAccount[]): Promise<Joined> {
  const { publishedAt = '', mergedUntil = '' } = zone;
  const merged = await store.findAny('merged_record', { into: accounts.map(({ row }) => row.cid) });
  const since = merged.filter(({ createdAt = '' }) => createdAt > publishedAt && createdAt > mergedUntil);
  const [latest] = since.map(({ createdAt }) => createdAt).toSorted((a = '', b = '') => b.localeCompare(a));
  return { into: new Set(since.map(({ into }) => into)), ...(latest && { mergedUntil: latest }) };
}

/**
 * Who joins or leaves the readers makes no news of what stood on the page before, so it is compared as it was told then.
 * Nor is it news what an account took over from one that was merged into it.
 */
function changesOf(
  zone: WorkZone,
  work: Work,
  accounts: readonly PageAccount[],
  { into, ...merges }: Joined,
  now: number,
): ReturnType<typeof noteChanges> {
  const isForOne = readersOf(zone).length === 0;
  const told = (forOne: boolean): Work => (forOne ? { ...work, accounts: accounts.map((one) => newsOf(one, zone, now)) } : work);
  const asTold = told(zone.snapForOne ?? isForOne);
  const taken = snapOf({ ...asTold, accounts: asTold.accounts?.filter(({ cid }) => into.has(cid)) });
  const { fields, shown } = noteChanges({ ...zone, ...(zone.snap && { snap: { ...zone.snap, ...taken } }) }, asTold, now);
  return { fields: { ...fields, ...merges, snap: snapOf(told(isForOne)), snapForOne: isForOne }, shown };
}

export function makeCompose(app: App, zones: Pick<WorkZones, 'all' | 'accountsOf'>, blocks: TeamBlocks): WorkZones['compose'] {
  async function dealCard(account: PageAccount, partners: readonly { name: string }[]): Promise<WorkAccount['deal']> {
    const { opps, contacts } = account.facts;
    const lead = opps.filter(isOpen).toSorted((a, b) => amountOf(b) - amountOf(a))[0] ?? recentWin(opps, app.now());
    const card = dealOf(lead, lead && (await app.use(workZoneHelpers)._wzDealRating(lead)), app.now());
    return cleanDeal(card && withRecord(card, { contacts, partners, account: account.name }));
  }

  /** The account above it. */
  function relatedTo({ company }: AccountFacts): WorkFact[] {
    const parent = app.store.get('company', company.parentCompanyId ?? '');
    return parent ? [{ title: displayName('company', parent), text: 'The company that it belongs to' }] : [];
  }

  /** The facts beside the sections: a line each. */
  function asides(
    { facts }: PageAccount,
    zone: WorkZone,
    partners: readonly { name: string; url?: string; type?: string }[],
    engaged: PageView | null,
  ): Partial<WorkAccount> {
    const noMail = isForPartner(zone);
    const { mails, meetings } = facts;
    const isMeetingAhead = meetings.some(({ done }) => !done);
    const notes = notesFor(facts, { includeInternal: zone.includeInternal, forPartner: noMail }).filter(
      (note) => !note.system && isWritten(note),
    );
    const newest = notes.toSorted((a, b) => (b.date || b.createdAt || '').localeCompare(a.date || a.createdAt || ''));
    const lists: { [field in 'prep' | 'mailTop' | 'noteTop' | 'partners' | 'engagement' | 'related']: WorkFact[] } = {
      engagement: engaged ? [{ title: `${engaged.score} of 10 — ${engaged.label}`, text: engaged.compare }] : [],
      related: noMail ? [] : relatedTo(facts),
      prep: isMeetingAhead
        ? stepsOfCalls(facts, app.now())
            .slice(0, 3)
            .map(({ title, at, steps }) => ({ title: `Agreed: ${cut(title, 120)}`, at, text: steps.map(({ text }) => text).join('\n') }))
        : [],
      mailTop: noMail
        ? []
        : mails
            .slice(0, 3)
            .map(({ subject, at, summary }) => ({ title: cut(subject, 160) || '(no subject)', at, text: opening(summary, 220) })),
      noteTop: newest.slice(0, 3).map((note) => {
        const { title, text } = noteParts({ title: note.title, full: textOf(note) });
        // Most notes have no title, and the mails about them name them by it.
        return { ...(title ? { title, text: opening(text, 220) } : { title: opening(text, 220) }), at: note.date || note.createdAt };
      }),
      partners: noMail ? [] : partners.map(({ name, url, type }) => ({ title: name, url, text: type })),
    };
    return Object.fromEntries(Object.entries(lists).filter(([, facts_]) => facts_.length));
  }

  /** What the reader did on the account themself, as the record holds it. */
  function readersPart({ cid, facts }: PageAccount, zone: WorkZone): Partial<WorkAccount> {
    const { todos = [], proposals = [], drops = [] } = zone;
    const own = facts.notes.filter((note) => isOfPage(note, zone));
    // Who only opened a chat with their rep has talked to no customer yet.
    const logged = facts.activities.filter((one) => one.notes && isOfPage(one, zone));
    return {
      todos: todos
        .filter((one) => one.cid === cid && !one.done)
        .map(({ id, key, text, due, by }): WorkTodo => ({ id, ...(key && { key }), text, due, cid, by, own: true })),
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

  function listed(zone: WorkZone, page: Composing): ListedZone {
    const { id, email, name, lens, outside, roomId } = zone;
    const current = page.accounts.filter(({ cid, facts }) => statusOf({ cid }, facts, zone.archived, page.now).status === 'current');
    return { id, email, name, lens, outside, roomId, current: current.map(({ cid }) => cid) };
  }

  /** Who else has the accounts, and where the teammates have pages of their own. */
  async function shareOut(page: Composing, pass: Pass, sender: Sender): Promise<void> {
    const all = zones.all().filter((zone) => zone.id !== page.zone.id && !zone.unpublishedAt && !zone.demo);
    const others: ListedZone[] = [];
    for (const zone of all) {
      const accounts: Promise<ResolvedAccount[]> = pass.accounts?.get(zone.id) ?? zones.accountsOf(zone);
      (pass.accounts ??= new Map()).set(zone.id, accounts);
      const held = new Set((await accounts).map(({ cid }) => cid));
      const one = listed(zone, page);
      others.push({ ...one, current: one.current.filter((cid) => held.has(cid)) });
    }
    const access = accessOf(others, listed(page.zone as WorkZone, page), sender.name);
    const pages = new Map(all.filter(({ roomId }) => roomId).map(({ email, url }) => [email, url]));
    const base = zoneBase(app.loadConfig());
    for (const { cid, row, facts } of page.accounts) {
      row.access = access.get(cid) ?? [];
      const team = teamOf(facts.company, page.zone.email);
      row.team = teamClean(
        team.map((one) => ({
          ...one,
          zone: page.forPartner || one.you ? '' : pages.get(personKey(one.email)),
          ...(page.forPartner && { email: '' }),
        })),
        base,
      );
    }
  }

  async function factsOf(cid: string, zone: WorkZone, pass: Pass): Promise<AccountFacts | undefined> {
    const known = await app.use(factsReader).of(cid, pass.known, pass.fresh);
    return known && factsFor(known, zone, app);
  }

  async function accountsFor(zone: WorkZone, pass: Pass, sender: Sender): Promise<PageAccount[]> {
    const accounts: PageAccount[] = [];
    for (const account of await zones.accountsOf(zone)) {
      await pause();
      const facts = await factsOf(account.cid, zone, pass);
      if (!facts) continue;
      const standing = statusOf(account, facts, zone.archived, app.now());
      const { company } = facts;
      const row: WorkAccount = {
        cid: account.cid,
        name: account.name,
        logo: firstText(company, 'companyLogo', 'logoUrl', 'logo'),
        website: firstText(company, 'companyUrl', 'url', 'website'),
        industry: firstText(company, 'companyIndustry', 'industry'),
        address: [firstText(company, 'companyCity', 'city'), firstText(company, 'companyState', 'state', 'companyCountry')]
          .filter(Boolean)
          .join(', '),
        source: account.source,
        tell: account.tell,
        status: standing.status,
        why: standing.why,
        sender,
      };
      accounts.push({ ...account, ...standing, facts, row });
    }
    return accounts;
  }

  async function fill(account: PageAccount, page: Composing): Promise<WorkTodo[]> {
    const { facts, row, cid } = account;
    const zone = page.zone as WorkZone;
    const partners = await app
      .use(_acctPartners)
      .forAccount(cid, { toOthers: true })
      .catch(() => []);
    const offered = offersOf(account, zone, row.sender?.name ?? '', page.now);
    const own = readersPart(account, zone);
    const engaged = isForPartner(zone) ? null : await app.use(_acctEng).forZone(cid);
    Object.assign(
      row,
      standingOf(facts, page.now, page.forPartner),
      meetingsOf(facts, page.now),
      own,
      asides(account, zone, partners, engaged),
      {
        counts: countsOf(facts),
        // What the seller makes of a deal, and why, is for their own side.
        ...(!page.forPartner && { deal: await dealCard(account, partners) }),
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
      },
    );
    const known = page.forPartner ? facts.opps.map(amountOf).filter(Boolean) : [];
    const sections = await blocks.build(account, { ...zone, forPartner: page.forPartner });
    page.blocks.push(...(page.forPartner ? sections.map((block) => forPartner(block, false, known)) : sections));
    if (page.forPartner) Object.assign(row, withoutMoneyIn({ ...row, sender: undefined }, known), { sender: row.sender });
    return offered;
  }

  return async (zone, pass = { known: new Map() }) => {
    const now = app.now();
    const sender = senderOf(app);
    const noMoney = isForPartner(zone);
    const accounts = await accountsFor(zone, pass, sender);
    const facts = new Map(accounts.map((one) => [one.cid, one.facts]));
    const work: Work = { lens: noMoney ? 'partner' : (zone.lens ?? 'team'), ...(noMoney && { partnerDomain: partnerDomain(app, zone) }) };
    const page: Composing = {
      zone,
      now,
      forPartner: noMoney,
      accounts,
      factsOf: (cid) => factsOf(cid, zone, pass),
      work,
      blocks: [],
      stamps: [],
    };

    const offered: WorkTodo[] = [];
    for (const account of accounts) {
      await pause();
      offered.push(...(await fill(account, page)));
    }
    await shareOut(page, pass, sender);
    const nameOf = (cid: string): string => accounts.find((one) => one.cid === cid)?.name ?? '';
    const figures = kpisOf(accounts, facts, now);
    Object.assign(work, {
      accounts: accounts.map(({ row }) => row),
      lists: listsOf(accounts, noMoney),
      week: weekOf(accounts, now),
      todos: (zone.todos ?? [])
        .filter(({ done }) => !done)
        .map(({ id, key, text, due, cid, by }): WorkTodo => ({
          id,
          ...(key && { key }),
          text,
          due,
          cid,
          account: nameOf(cid),
          by,
          own: true,
        })),
      suggested: offered.slice(0, mostOfSenders),
      senders: [{ ...sender, ...(!noMoney && { kpis: figures }) }],
      timeline: timeline.build(accounts, now),
      visits: app.use(workZoneHelpers).visitsOf(zone),
    } satisfies Work);

    // The accounts were gone through one by one; a deal's name may bear its amount in the lists too.
    if (noMoney) {
      const { accounts: _, senders: _own, ...rest } = work;
      const known = accounts.flatMap((one) => one.facts.opps.map(amountOf)).filter(Boolean);
      Object.assign(work, withoutMoneyIn(rest, known));
    }
    for (const hooks of app.gather('workZones')) await hooks.compose?.(page, app);
    const hidden = app.use(zoneDefaults).hiddenPrompts(zone);
    page.blocks = page.blocks.flatMap((block) => hidePrompts(block, hidden) ?? []);
    page.blocks = await withinBudget(page);
    // The days of the demonstration page move with the calendar, which is no news.
    const { fields, shown } = zone.demo
      ? { fields: {}, shown: [] }
      : changesOf(zone, work, accounts, await joinedSince(app, zone, accounts), now);
    // What was told before an account had a second partner may name that one.
    work.updates = shown.filter((one) => !tells(one, facts.get(one.cid ?? '')?.others));
    return { ...page, changes: fields, hash: await hashOf(page) } satisfies Composed;
  };
}

/** What goes first where a page would be too large to publish: an account's older words, and of previous accounts before others. */
const dispensable = ['Documents on file', 'Activity', 'AI summaries', 'Calls', 'Emails', 'Account brief', 'Tech stack', 'About'];
const roomForRows = 0.35;

async function withinBudget({ blocks, accounts }: Composing): Promise<Block[]> {
  let size = 0;
  const sizes = new Map<Block, number>();
  await eachInSteps(blocks, (block) => {
    const length = JSON.stringify(block).length;
    sizes.set(block, length);
    size += length;
  });
  const left = new Set(blocks);
  const previous = new Set(accounts.filter(({ status }) => status === 'previous').map(({ cid }) => cid));
  for (const isFirst of [true, false])
    for (const title of dispensable)
      for (const block of blocks) {
        if (size <= zoneBudget * (1 - roomForRows)) return [...left];
        if (block.title === title && previous.has(block.cid ?? '') === isFirst && left.delete(block)) size -= sizes.get(block) ?? 0;
      }
  return [...left];
}

/** Of what is shown. Visits count only as the page reads them, or each look at it would publish it again. */
async function hashOf({ zone, work, blocks, stamps }: Composing): Promise<string> {
  const { accounts = [], ...rest } = work;
  const partner = zone.partnerName ? [zone.partnerName] : [];
  const hash = createHash('sha256').update(
    JSON.stringify([zone.name, zone.email, zone.readers, { ...rest, visits: Math.min(3, work.visits ?? 0) }, ...stamps, ...partner]),
  );
  await eachInSteps([...accounts, ...blocks], (part) => hash.update(JSON.stringify(part)));
  return hash.digest('hex').slice(0, 32);
}
