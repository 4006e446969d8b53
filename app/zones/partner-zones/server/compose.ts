// What a partner's page carries beside the accounts, and the other zones on everybody else's.
import type { App } from '#core/server/app.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Partner } from '#book/companies/shared/company.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { keptAccounts } from '#team/sync/server/door.ts';
import { withReadersTicks } from '#zones/hub/shared/readers-ticks.ts';
import type { Composing, Filing, ReaderForm } from '#zones/work-zones/server/door.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { forPartner, withoutMoneyIn } from '#zones/work-zones/shared/partner-rules.ts';
import { amountOf } from '#zones/work-zones/shared/rules.ts';
import { notes } from '#book/notes/server/door.ts';
import { isShown } from '../shared/partner-zone.ts';
import { baseOf, cleanOther, customerReaders, otherZones } from './other-zones.ts';
import { peopleOf } from '../shared/page-people.ts';
import { partners } from './partners.ts';
import { forPage, partnerName, take, wonTogether, type LikeAccount, type Win } from './partnership.ts';
import { pick, zoneOf } from './shared-parts.ts';
import { factsOf, partnerOnZones, summaryOf } from './zone-activity.ts';

/**
 * An account that was taken off the page, or belongs to the user's own life, isn't named among the wins either. Nor is what
 * the user keeps to themselves, unless they put the account on this page.
 */
async function winsWith(app: App, partner: Partner, { zone, accounts: onPage }: Composing): Promise<{ wins: Win[]; amounts: number[] }> {
  const { store, use } = app;
  const [sideOf, kept] = [await use(wall)._wallSideMap(), await keptAccounts(app)];
  const isPrivate = (cid: string): boolean => sideOf(cid) === 'life' || (kept.has(cid) && !onPage.some((one) => one.cid === cid));
  const known = (await use(partners).accountsFor(partner.id)).map(({ cid }) => cid);
  const accounts = known.filter((cid) => !zone.excluded.includes(cid) && !isPrivate(cid));
  const deals = accounts.length ? await store.findAny('opportunity', { companyId: accounts }) : [];
  const told = deals.filter((deal) => !deal.teamSyncOff && !isUnderReview(deal));
  const wins = wonTogether(partner, store.getLinked(partner.id), store.findLeanIds('company', accounts), told);
  return { wins, amounts: deals.map(amountOf).filter(Boolean) };
}

function likeness({ cid, name, row, facts }: Composing['accounts'][number]): LikeAccount {
  const tech = (facts.brief?.tech ?? []).map((fact) => (typeof fact === 'string' ? fact : firstText(fact, 'text', 'what')));
  return { cid, name, industry: row.industry ?? '', tech };
}

async function composePartner(page: Composing, app: App): Promise<void> {
  const { zone, accounts, work, now } = page;
  const partner = app.store.get('partner', zone.partnerId ?? '');
  const { partnerShow: show, partnerShare: share = {} } = zone;
  const known = accounts.flatMap(({ facts }) => facts.opps.map(amountOf)).filter(Boolean);
  if (partner) {
    const won = await winsWith(app, partner, page);
    const { wins, events, about } = forPage(partner, won.wins, accounts.map(likeness), now);
    work.partner = withoutMoneyIn(
      {
        ...(isShown('wins', show) && { wins }),
        ...(isShown('events', show) && { events }),
        ...(isShown('about', show) && { about }),
      },
      [...known, ...won.amounts],
    );
  }

  const cids = accounts.map(({ cid }) => cid);
  const zones = cids.length ? await app.store.findAny('prospect_room', { entityId: cids }) : [];
  for (const { cid, name } of accounts) {
    const theirs = zoneOf(zones, cid);
    const keys = Object.hasOwn(share, cid) ? (share[cid] ?? []) : [];
    if (!theirs || !keys.length) continue;
    for (const { key, title, body } of pick(withReadersTicks(theirs.content?.blocks ?? [], theirs), keys))
      page.blocks.push(forPartner({ id: `zone-${cid}-${key}`, kind: 'section', tab: name, cid, title, body }, false, known));
  }

  if (!partner || !isShown('activity', show)) return;
  const emails = [...(await app.use(partners).peopleOf(partner.id)), ...peopleOf(zone)].map(({ email }) => email);
  const on = partnerOnZones(zones, { name: partnerName(partner), emails, domain: work.partnerDomain });
  for (const { cid, row } of accounts) {
    const summary = on[cid] && summaryOf(zoneOf(zones, cid) ?? { id: '' });
    if (summary) row.engagement = withoutMoneyIn(factsOf(summary), known);
  }
}

export async function compose(page: Composing, app: App): Promise<void> {
  if (page.zone.partnerId) return composePartner(page, app);
  if (page.forPartner) return;
  const base = baseOf(app);
  const all = app.use(workZones).all();
  const teams = all.flatMap(({ id, partnerId, partnerName: name, url, unpublishedAt, demo, email, readers, accounts }) =>
    partnerId
      ? {
          id,
          partnerId,
          partnerName: name,
          url,
          unpublishedAt,
          demo,
          email,
          readers,
          accountCids: accounts.map(({ cid }) => cid),
          accountCount: accounts.length,
        }
      : [],
  );
  const zones = otherZones(page.zone, teams, await app.use(customerReaders)(), page.accounts, base);
  const cleaned = cleanOther(zones, base);
  if (cleaned) page.work.zones = cleaned;
}

/** A partner's form goes onto the partner's record; what is about one account becomes a note there too. */
export async function takeForm(form: ReaderForm, { zone, app }: Filing): Promise<void> {
  const partner = app.store.get('partner', zone.partnerId ?? '');
  if (!partner) return;
  const { added, changed } = take(partner, [form], app.now());
  if (!changed) return;
  const { wins, events, zoneAbout, zoneShares } = partner;
  await app.store.patch(
    'partner',
    partner.id,
    { ...(wins && { wins }), ...(events && { events }), ...(zoneAbout && { zoneAbout }), ...(zoneShares && { zoneShares }) },
    { actor: 'zone' },
  );
  for (const { cid, text, by } of added)
    if (cid)
      await app.use(notes).addNoteToEntity('company', cid, {
        title: `From ${by} at ${partnerName(partner)}`,
        text,
        date: form.at,
        source: 'work_zone',
        readerName: by,
        readerZone: zone.id,
      });
}
