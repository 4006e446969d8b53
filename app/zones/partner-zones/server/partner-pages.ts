// The pages of a partner's people: how they are made, how they follow the partner's accounts, and who reads them.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Partner } from '#book/companies/shared/company.ts';
import { isInactive } from '#book/contacts/shared/contact-status.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { PlacedAccount, WorkZone } from '#zones/hub/shared/work-zone.ts';
import { keptAccounts } from '#team/sync/server/door.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { notifyOf, pageInTheWay, personKey } from '#zones/work-zones/shared/rules.ts';
import type { MadePage, PartnerSetup, PartnerStatus, PeopleAdded } from '../shared/partner-zone.ts';
import { addTo, peopleOf, removeFrom } from '../shared/page-people.ts';
import { companyNamed, partners } from './partners.ts';
import { partnerName } from './partnership.ts';
import { cleanShare, offerFor } from './shared-parts.ts';

const notOnFile = 'That partner is not on file.';
const isUp = ({ roomId, unpublishedAt }: WorkZone): boolean => Boolean(roomId) && !unpublishedAt;

export const zonesOf = ({ store }: App, partnerId: string): Promise<WorkZone[]> => store.find('work_zone', { partnerId });

/** The accounts that were put on pages by hand, and not because the partner works on them. */
function addedByHand(pages: readonly WorkZone[], ofPartner: readonly string[]): Set<string> {
  const byHand = ({ accounts, partnerAuto }: WorkZone): string[] =>
    accounts.map(({ cid }) => cid).filter((cid) => !ofPartner.includes(cid) && !partnerAuto?.includes(cid));
  return new Set(pages.flatMap(byHand));
}

/** What was left out on every page, not on one colleague's alone. */
function offEverywhere([first, ...others]: readonly WorkZone[]): string[] {
  return (first?.excluded ?? []).filter((cid) => others.every(({ excluded }) => excluded.includes(cid)));
}

/** What the walk shows as left out. What the user keeps to themselves goes onto a page only when they tick it. */
async function unticked(app: App, pages: readonly WorkZone[], theirs: readonly string[]): Promise<string[]> {
  const [off, kept] = [new Set(offEverywhere(pages)), await keptAccounts(app)];
  const isShown = (id: string): boolean => pages.some(({ accounts }) => accounts.some(({ cid }) => cid === id));
  return theirs.filter((cid) => off.has(cid) || (kept.has(cid) && !isShown(cid)));
}

export async function status(app: App, partnerId: string, isLight: boolean): Promise<PartnerStatus | undefined> {
  const partner = app.store.get('partner', partnerId);
  if (!partner) return undefined;
  const pages = await zonesOf(app, partnerId);
  const short = { ok: true, partner: { id: partnerId, name: partnerName(partner) }, live: pages.filter(isUp).length } as const;
  if (isLight) return short;
  const [accounts, people] = await Promise.all([app.use(partners).accountsFor(partnerId), app.use(partners).peopleOf(partnerId)]);
  // Whoever's page was taken down, or could not be sent up, has none and gets it only when they are ticked.
  const readers = pages.filter(isUp).flatMap((page) => peopleOf(page));
  const onPages = new Set(readers.map(({ email }) => email));
  const theirs = accounts.map(({ cid }) => cid);
  const byHand = addedByHand(pages, theirs);
  const there = people.filter(({ id, email }) => onPages.has(email) || !isInactive(app.store.get('contact', id) ?? {}));
  const strangers = readers.filter(({ email }) => !people.some((one) => one.email === email));
  const typed = [...new Map(strangers.map((one) => [one.email, one])).values()];
  // All pages of a partner were made with the same choices.
  const [first] = pages;
  return {
    ...short,
    people: [
      ...there.map((person) => ({ ...person, ofPartner: onPages.has(person.email) })),
      ...typed.map(({ name, email, title }) => ({ id: '', name, email, title, ofPartner: true })),
    ],
    accounts,
    excluded: await unticked(app, pages, theirs),
    added: [...byHand].flatMap((cid) => (companyNamed(app, cid) ? { cid, name: companyNamed(app, cid) } : [])),
    tell: first?.partnerTell ?? '',
    ...(first && { notify: notifyOf(first) }),
    show: first?.partnerShow ?? {},
    share: first?.partnerShare ?? {},
    offer: await offerFor(app, [...accounts.map(({ cid }) => cid), ...byHand]),
  };
}

/** The accounts that have come to the partner since, and those that came by themselves and are the partner's no more. */
export function drift(page: WorkZone, partnerAccounts: readonly string[]): { add: string[]; drop: string[] } {
  const onPage = new Set(page.accounts.map(({ cid }) => cid));
  return {
    add: partnerAccounts.filter((cid) => !onPage.has(cid) && !page.excluded.includes(cid)),
    drop: (page.partnerAuto ?? []).filter((cid) => onPage.has(cid) && !partnerAccounts.includes(cid)),
  };
}

/** Has every partner's page follow the partner's accounts; the sweep that comes next publishes what changed. */
export async function sync(app: App): Promise<{ pages: number; added: number; dropped: number }> {
  const zones = app.use(workZones);
  const counts = { pages: 0, added: 0, dropped: 0 };
  const known = new Map<string, Promise<string[]>>();
  const kept = await keptAccounts(app);
  const accountsOf = (partnerId: string): Promise<string[]> => {
    const found =
      known.get(partnerId) ??
      app
        .use(partners)
        .accountsFor(partnerId)
        .then((list) => list.map(({ cid }) => cid));
    known.set(partnerId, found);
    return found;
  };
  for (const page of zones.all()) {
    // A partner that was deleted leaves its pages as they are.
    if (!page.partnerId || !app.store.get('partner', page.partnerId)) continue;
    const accounts = await accountsOf(page.partnerId);
    const { add: come, drop } = drift(page, accounts);
    const before = { add: come.filter((cid) => !kept.has(cid)), drop };
    if (!before.add.length && !before.drop.length) continue;
    for (const cid of before.add) await zones.addAccount(page, cid, { tell: page.partnerTell ?? '', by: page.partnerName ?? '' });
    await zones.change(page, (now) => ({
      accounts: now.accounts.filter(({ cid }) => !before.drop.includes(cid)),
      partnerAuto: [...new Set([...(now.partnerAuto ?? []).filter((cid) => !before.drop.includes(cid)), ...before.add])],
    }));
    counts.pages += 1;
    counts.added += before.add.length;
    counts.dropped += before.drop.length;
  }
  return counts;
}

/** What the walk asked for, the same for all pages. */
interface Wish extends Pick<PartnerSetup, 'excluded' | 'show'> {
  partnerId: string;
  name: string;
  tell: string;
  share: WorkZone['partnerShare'];
  /** The partner's own accounts. */
  accounts: readonly string[];
  at: string;
}
/** A page with the accounts that are wanted on it; what was written for one of them alone stays. */
function asWished(now: WorkZone, wanted: readonly string[], wish: Wish): Partial<WorkZone> {
  const { partnerId, name, tell, show, share, excluded, accounts, at } = wish;
  const kept = now.accounts.filter(({ cid }) => wanted.includes(cid));
  const fresh = wanted.filter((cid) => !kept.some((one) => one.cid === cid));
  return {
    partnerId,
    partnerName: name,
    lens: 'partner',
    outside: true,
    accounts: [
      ...kept.map((one) => (one.tell === (now.partnerTell ?? '') || !one.tell ? { ...one, tell } : one)),
      ...fresh.map((cid): PlacedAccount => ({ cid, addedAt: at, tell, by: name })),
    ],
    excluded: [...new Set([...now.excluded.filter((cid) => !wanted.includes(cid)), ...excluded])],
    partnerAuto: accounts.filter((cid) => wanted.includes(cid)),
    partnerTell: tell,
    partnerShow: show,
    partnerShare: share,
  };
}

/** Makes a page for whoever reads none of the partner's yet; gives the ids, and who can't have one. */
async function pagesForNewcomers(
  app: App,
  partner: Partner,
  people: PartnerSetup['people'],
  before: readonly WorkZone[],
): Promise<{ ids: string[]; refused: MadePage[] }> {
  const zones = app.use(workZones);
  const shown = before.filter(isUp);
  // They read a colleague's page already.
  const readers = new Set(shown.flatMap((page) => peopleOf(page).flatMap(({ first, email }) => (first ? [] : email))));
  const [ids, refused]: [string[], MadePage[]] = [[], []];
  for (const { email: typed, name, title } of people) {
    const email = personKey(typed);
    if (readers.has(email)) continue;
    const error = pageInTheWay(zones.find(email), { partnerId: partner.id });
    if (error) {
      refused.push({ id: '', name: name ?? '', email, url: '', roomId: '', error });
      continue;
    }
    const page = { email, name, title, role: 'partner', org: partnerName(partner), outside: true, lens: 'partner' } as const;
    ids.push((await zones.upsert(page)).id);
  }
  return { ids, refused };
}

export async function setup(app: App, sent: PartnerSetup): Promise<{ pages: MadePage[]; accounts: number }> {
  const { partnerId, notify, show, excluded } = sent;
  const zones = app.use(workZones);
  const partner = app.store.get('partner', partnerId);
  if (!partner) throw new Refusal(notOnFile);
  const accounts = (await app.use(partners).accountsFor(partnerId)).map(({ cid }) => cid);
  const chosen = [...accounts.filter((cid) => !excluded.includes(cid)), ...sent.extra];
  if (!chosen.length) throw new Refusal('A page needs at least one account.');
  const share = cleanShare(sent.share, await offerFor(app, chosen), chosen);

  const before = await zonesOf(app, partnerId);
  const shownOff = offEverywhere(before);
  const byHand = addedByHand(before, accounts);
  /** What was changed on one person's page alone, the walk doesn't show, and so it stays as it is there. */
  const isFor = (page: WorkZone, cid: string): boolean =>
    !before.some(({ id }) => id === page.id) ||
    page.accounts.some((one) => one.cid === cid) ||
    !(byHand.has(cid) || (page.excluded.includes(cid) && !shownOff.includes(cid)));

  const { ids, refused: pages } = await pagesForNewcomers(app, partner, sent.people, before);
  const at = new Date(app.now()).toISOString();
  const wish: Wish = { partnerId, name: cut(partnerName(partner), 90), tell: cut(sent.tell, 600), show, share, excluded, accounts, at };
  for (const id of new Set([...before.flatMap((page) => (isUp(page) ? page.id : [])), ...ids])) {
    const wantedOn = (page: WorkZone): string[] => chosen.filter((cid) => isFor(page, cid));
    const zone = await zones.change({ id }, (now) => asWished(now, wantedOn(now), wish));
    if (!before.some((page) => page.id === id) || notify !== notifyOf(before[0]!)) await zones.setNotify(zone, notify);
    const row = { id, name: zone.name ?? '', email: zone.email };
    try {
      const { url, roomId } = await zones.publish(zone, 'partner zone', true);
      pages.push({ ...row, url, roomId });
    } catch (error) {
      pages.push({ ...row, url: '', roomId: '', error: reasonOf(error) });
    }
  }
  if (!pages.some(({ url }) => url)) throw new Refusal(pages[0]?.error ?? 'Tick at least one person.');
  return { pages, accounts: chosen.length };
}

/** Publishes a page whose people changed; gives why that failed. */
async function publishAgain(app: App, page: WorkZone): Promise<string> {
  if (!isUp(page)) return '';
  try {
    await app.use(workZones).publish(page, 'its people changed', true);
    return '';
  } catch (error) {
    return reasonOf(error);
  }
}

export async function addPeopleTo(
  app: App,
  id: string,
  people: readonly { email: string; name?: string | undefined }[],
): Promise<PeopleAdded> {
  const zones = app.use(workZones);
  const addresses = people.map(({ email }) => personKey(email));
  const names = await app.use(addressIndex)();
  const known = addresses.flatMap((address) => names.withAddress(address)).filter(({ type }) => type === 'contact');
  const contacts = app.store.findLeanIds(
    'contact',
    known.map(({ id }) => id),
  );
  let joined: ReturnType<typeof addTo> | undefined;
  const page = await zones.change({ id }, (now) => {
    const changed = structuredClone(now);
    const given = people.map(({ email, name }) => ({ email, ...(name && { name }) }));
    joined = addTo(changed, given, contacts, new Date(app.now()).toISOString());
    return joined.added.length ? changed : {};
  });
  const { added, already, bad, full } = joined!;
  if (!added.length && !already.length)
    throw new Refusal(
      full ? 'This page has as many people as it can hold.' : `That is no email address: ${bad.join(', ') || 'nothing was typed'}.`,
    );
  const pubError = added.length ? await publishAgain(app, page) : '';
  const now = zones.get(id) ?? page;
  const viewers = Object.entries(app.store.get('prospect_room', now.roomId ?? '')?.content?.viewers ?? {});
  const refs = viewers.flatMap(([ref, { email }]) => ([...added, ...already].includes(personKey(email)) ? [[personKey(email), ref]] : []));
  return {
    ok: true,
    added,
    already,
    bad,
    full,
    ...(pubError && { pubError }),
    roomId: isUp(now) ? (now.roomId ?? '') : '',
    published: Boolean(now.publishedAt),
    refs: Object.fromEntries(refs) as PeopleAdded['refs'],
  };
}

export async function removePersonFrom(app: App, id: string, email: string): Promise<{ ok: true; pubError?: string }> {
  let isOff = false;
  const page = await app.use(workZones).change({ id }, (now) => {
    const changed = structuredClone(now);
    isOff = removeFrom(changed, email);
    return isOff ? changed : {};
  });
  if (!isOff) throw new Refusal('They are not among the people who were added to this page.');
  const pubError = await publishAgain(app, page);
  // Until the page is sent up, their link still opens it.
  return { ok: true, ...(pubError && { pubError }) };
}
