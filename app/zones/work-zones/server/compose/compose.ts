// Writes one page from the records: the accounts and who shares them, their sections, and what changed since the last time.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { zoneDefaults } from '#zones/defaults/server/door.ts';
import { hidePrompts } from '#zones/defaults/shared/zone-defaults.ts';
import { workZoneHelpers } from '#zones/hub/server/door.ts';
import { zoneBase } from '#zones/hub/shared/addresses.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { zoneBudget } from '#zones/hub/shared/payload.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Sender, Work, WorkAccount, WorkTodo } from '#zones/hub/shared/work.ts';
import { accessOf, listsOf, teamClean, teamOf, weekOf, type ListedZone } from '../../shared/account-rows.ts';
import { forPartner, withoutMoneyIn } from '../../shared/partner-rules.ts';
import { amountOf, isForPartner, kpisOf, personKey, statusOf, type ResolvedAccount } from '../../shared/rules.ts';
import * as timeline from '../../shared/sections/timeline.ts';
import { slackOf } from '../../shared/slack.ts';
import { tells } from '../../shared/other-partners.ts';
import type { AccountFacts, Composed, Composing, PageAccount, Pass, WorkZones } from '../door.ts';
import { factsFor, factsReader } from '../facts.ts';
import { rowTold, todoRow } from './account-row.ts';
import { changesOf, joinedSince } from './news.ts';
import { offersOf } from './offers.ts';
import type { TeamBlocks } from './sections.ts';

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

export function makeCompose(app: App, zones: Pick<WorkZones, 'all' | 'accountsOf'>, blocks: TeamBlocks): WorkZones['compose'] {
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

  /** Completes the row of an account, adds its sections to the page, and gives the tasks that it offers. */
  async function fill(account: PageAccount, page: Composing): Promise<WorkTodo[]> {
    const { facts, row } = account;
    const { zone, forPartner: noMoney } = page;
    const offered = offersOf(account, zone as WorkZone, row.sender?.name ?? '', page.now);
    Object.assign(row, await rowTold(app, account, page, offered));
    const sections = await blocks.build(account, { ...zone, forPartner: noMoney });
    const amounts = facts.opps.map(amountOf).filter(Boolean);
    page.blocks.push(...(noMoney ? sections.map((block) => forPartner(block, false, amounts)) : sections));
    if (noMoney) Object.assign(row, withoutMoneyIn({ ...row, sender: undefined }, amounts), { sender: row.sender });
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
      todos: (zone.todos ?? []).filter(({ done }) => !done).map((one) => todoRow(one, nameOf(one.cid))),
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
