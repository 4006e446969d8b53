import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, mapInSteps, pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { request } from '#core/shared/route.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { listAccounts } from '#book/imports/server/door.ts';
import { receipts } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _digestGist } from '#mail/filing/shared/commerce.ts';
import { _inferPlaceKind, _placeKinds, _placeLogoFromMail, type MailCounts } from '#mail/filing/shared/places.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide } from '#mail/filing/shared/sides.ts';
import { _spaceAcctSet, _spaceKeep } from '#mail/filing/shared/wall.ts';
import { inboxLists, mailIndex } from '#mail/mailbox/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import type { InboxBucket, IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { accountsListedOn, hasLifeMailbox, listedOn } from '#mail/mailbox/shared/mailbox-side.ts';
import { _CM_APPT_RE } from '../shared/appointment.ts';
import * as routes from '../shared/places.ts';
import { asWritten } from './commerce/sellers.ts';

const placeFacts = ['companyName', 'name', 'companyUrl', 'url', 'placeKind', 'placeKindSet', 'space'] as const;

/** The companies of the personal side, those on both sides too. */
async function placesOf(app: App): Promise<ReturnType<typeof readFacts>> {
  const { life, both } = await app.use(wall).offWork();
  return readFacts(app, [...life, ...both]);
}
const readFacts = ({ store }: App, ids: string[]) => store.findLiteIds('company', placeFacts, ids);

const newestFirst = (one: routes.PlaceCard, other: routes.PlaceCard): number =>
  other.lastAt.localeCompare(one.lastAt) || one.name.localeCompare(other.name);
const hasLogo = ({ store }: App, id: string): boolean => firstText(store.get('company', id) ?? {}, 'companyLogo', 'logo') !== '';
const logoOf = (id: string): string => request(companyLogo, { id }).path;

/** The mailboxes whose mail a mode lists. */
const accountsOf = (app: App, mode?: string): string => (isSide(mode) ? accountsListedOn(mode, app.loadConfig()) : '');

async function listPlaces(app: App, mode?: string): Promise<routes.PlaceCard[]> {
  const buckets = new LargeMap<InboxBucket>();
  await eachInSteps(await app.use(inboxLists).buckets(accountsOf(app, mode)), (bucket) => buckets.set(bucket.companyId, bucket));
  const cards = await mapInSteps(await placesOf(app), (place): routes.PlaceCard => {
    const { id } = place;
    const bucket = buckets.get(id);
    return {
      id,
      type: 'company',
      name: firstText(place, 'companyName', 'name', 'companyUrl', 'url') || 'Unnamed place',
      detail: firstText(place, 'companyUrl', 'url'),
      logo: (bucket ? bucket.hasLogo : hasLogo(app, id)) ? logoOf(id) : '',
      kind: firstText(place, 'placeKind') || 'other',
      unread: bucket?.unread ?? 0,
      lastAt: bucket?.lastAt ?? '',
    };
  });
  return sortInSteps(cards, newestFirst);
}

/** What people who are not on file call themselves in their latest mails. */
async function namesInMail(app: App, wanted: ReadonlySet<string>): Promise<ReadonlyMap<string, string>> {
  const names = new Map<string, string>();
  if (!wanted.size) return names;
  await eachInSteps(await app.use(mailIndex).mails(), ({ pty, dir, who }) => {
    const [person] = dir === 'in' && wanted.has(pty) && !names.has(pty) ? _emailHeaderAddrs(who) : [];
    if (person?.name) names.set(pty, person.name);
    return names.size < wanted.size;
  });
  return names;
}

/** Those with unread mail first, then whoever wrote last. */
async function listPeople(app: App, mode?: string): Promise<routes.PlaceCard[]> {
  const writers = (await app.use(inboxLists).parties(accountsOf(app, mode))).filter(({ inCount }) => inCount > 0);
  const inOrder = await sortInSteps(writers, (a, b) => Number(b.unread > 0) - Number(a.unread > 0) || b.lastInAt.localeCompare(a.lastInAt));
  const shown = inOrder.slice(0, routes.mostPeople);
  const names = await namesInMail(app, new Set(shown.map(({ key }) => key).filter((key) => key.startsWith('em:'))));
  return mapInSteps(shown, ({ key, name, url, unread, lastInAt }) => {
    const isKnown = !key.startsWith('em:');
    const detail = isKnown ? firstText(app.store.get('contact', key) ?? {}, 'company', 'email') : key.slice(3);
    return {
      id: key,
      type: isKnown ? 'contact' : '',
      name: names.get(key) || name || key.slice(3),
      detail: detail || url,
      logo: '',
      kind: '',
      unread,
      lastAt: lastInAt,
    };
  });
}

/** The clinics, hotels and the like that wrote of an appointment to a mailbox that is only private, and are not on file: their names by their domains. */
async function hostsInMail(app: App): Promise<ReadonlyMap<string, string>> {
  const { modeAccounts } = app.loadConfig();
  const hosts = new Map<string, string>();
  await eachInSteps(await app.use(mailIndex).mails(), ({ tbl, dir, gone, acct, acc, addr, who, subject }) => {
    if (tbl !== 'email' || dir !== 'in' || gone || acct || listedOn(acc, modeAccounts) !== 'life') return;
    const host = addr.slice(addr.indexOf('@') + 1);
    if (!_CM_APPT_RE.test(subject) || subjectPrefixes.test(subject) || advertises.test(subject) || isFreeMail(host)) return;
    const { dom, brand } = _domainBrand(host);
    if (dom && !hosts.has(dom)) hosts.set(dom, asWritten(brand, _emailHeaderAddrs(who)[0]?.name));
  });
  return hosts;
}
const advertises = /%|\b(?:save|sale|deals?|offers?|free)\b/i;

/**
 * Gives the shops and services that wrote of orders, bills and appointments an account each, and what they sold goes under it.
 * Who bills the user's work is no place.
 */
async function provision(app: App): Promise<number> {
  const { store } = app;
  const config = app.loadConfig();
  const ofLife = hasLifeMailbox(config) ? _spaceAcctSet(config, 'life') : undefined;
  const { coFor, counts } = await app.use(listAccounts).forRows({ mayCreate: true });
  const homes = new Map<string, string>();
  for (const table of ['mail_order', 'mail_bill', tableName('mail_receipt')] as const) {
    const fields = ['domain', 'seller', 'companyId', 'entityId', 'retailer', 'payee', 'accountEmail', 'emailId'] as const;
    for (const row of (await store.findLiteSoon(table, fields)).slice()) {
      await pause();
      const [domain, seller] = [String(row.domain ?? ''), String(row.seller ?? '')];
      if (!domain || row.companyId || row.entityId || !_spaceKeep(row, ofLife)) continue;
      const key = seller || domain;
      if (!homes.has(key)) {
        const home = seller ? { company: seller } : { company: String(row.retailer || row.payee || domain), companyUrl: domain };
        homes.set(key, (await coFor(home))?.id ?? '');
      }
      const companyId = homes.get(key);
      if (!companyId) continue;
      const isReceipt = table === 'mail_receipt';
      const home = isReceipt ? { entityType: 'company', entityId: companyId } : { companyId };
      await store.patch(table as ReturnType<typeof tableName>, row.id, home, { actor: 'system' });
      if (isReceipt) await app.use(receipts)._zvReceiptsRollup(tableName('company'), companyId);
    }
  }
  for (const [companyUrl, company] of await hostsInMail(app)) {
    await pause();
    await coFor({ company, companyUrl });
  }
  for (const id of counts.companyIds) await store.patch('company', id, { source: 'inbox_auto' }, { actor: 'system' });
  return counts.companiesCreated;
}

async function countMail(app: App, mails: readonly IndexedMail[]): Promise<Map<string, Required<MailCounts>>> {
  const counts = new Map<string, Required<MailCounts>>();
  const add = (id: unknown, what: keyof MailCounts): void => {
    const of = counts.get(String(id)) ?? { orders: 0, bills: 0, appts: 0 };
    of[what] += 1;
    counts.set(String(id), of);
  };
  for (const { companyId } of app.store.findLite('mail_order', ['companyId'])) add(companyId, 'orders');
  for (const { companyId } of app.store.findLite('mail_bill', ['companyId'])) add(companyId, 'bills');
  await eachInSteps(
    mails,
    ({ acct, dir, gone, subject }) => void (acct && dir === 'in' && !gone && _CM_APPT_RE.test(subject) && add(acct, 'appts')),
  );
  return counts;
}

/** How many of a place's newest mails are looked through for its mark. */
const mailsForLogo = 4;

async function infer(app: App): Promise<routes.Sorted> {
  const { store } = app;
  const provisioned = await provision(app);
  const mails = await app.use(mailIndex).mails();
  const counts = await countMail(app, mails);
  const places = await placesOf(app);
  const newest = new Map<string, string[]>(places.map(({ id }) => [id, []]));
  await eachInSteps(mails, ({ acct, tbl, dir, gone, id }) => {
    const ids = newest.get(acct);
    if (ids && ids.length < mailsForLogo && tbl === 'email' && dir === 'in' && !gone) ids.push(id);
  });
  let [stamped, logos] = [0, 0];
  for (const { id } of places) {
    await pause();
    // The user may have chosen a kind since the sorting began.
    const place = store.get('company', id);
    if (!place) continue;
    const { kind } = _inferPlaceKind(place, counts.get(id));
    const changes: Partial<AnyRecord> = !place.placeKindSet && kind !== (place.placeKind || 'other') ? { placeKind: kind } : {};
    stamped += Object.keys(changes).length;
    const mark = hasLogo(app, place.id)
      ? undefined
      : store
          .findLeanIds('email', newest.get(place.id) ?? [])
          .map(({ attachments = [] }) => _placeLogoFromMail({ attachments }))
          .find(Boolean);
    if (mark) logos += 1;
    if (mark || Object.keys(changes).length)
      await store.patch(
        'company',
        place.id,
        { ...changes, ...(mark && { companyLogo: mark, companyLogoFrom: 'mail' }) },
        { actor: 'system' },
      );
  }
  return { provisioned, stamped, logos };
}

const daysShown = 14;

async function digest(app: App, companyId: string): Promise<routes.DigestDay[]> {
  const byDay = new Map<string, IndexedMail[]>();
  await eachInSteps(await app.use(mailIndex).mails(), (mail) => {
    if (mail.acct !== companyId || mail.gone || !mail.bok || !mail.at) return true;
    const day = localDay(new Date(mail.at));
    if (!byDay.has(day) && byDay.size === daysShown) return false;
    byDay.set(day, [...(byDay.get(day) ?? []), mail]);
    return true;
  });
  return [...byDay].map(([day, mails]) => ({
    day,
    ids: mails.map(({ id }) => id),
    gist: _digestGist(mails.map(({ subject, dir }) => ({ subject, out: dir === 'out' }))),
  }));
}

const kindGiven = z.object({
  key: z.string(),
  label: z.string().optional(),
  icon: z.string().optional(),
  sections: z.array(z.string()).optional(),
  hidden: z.boolean().optional(),
});

const inMode = { mode: z.string().optional() };
export const answerPlaces: Answered[] = [
  answer(routes.listPlaces, inMode, async ({ mode }, app) => ({ ok: true, places: await listPlaces(app, mode) })),
  answer(routes.listPeople, inMode, async ({ mode }, app) => {
    const people = await listPeople(app, mode);
    return { ok: true, people, elsewhere: !people.length && (await listPeople(app)).length > 0 };
  }),
  answer(routes.placeDigest, { companyId: z.string() }, async ({ companyId }, app) => ({ ok: true, days: await digest(app, companyId) })),
  answer(routes.placeKinds, {}, (_, app) => ({ ok: true, kinds: _placeKinds(app.loadConfig()) })),
  answer(routes.savePlaceKinds, { kinds: z.array(kindGiven) }, async ({ kinds }, app) => {
    const saved = await app.saveConfig({ placeKinds: kinds });
    return { ok: true, kinds: _placeKinds(saved) };
  }),
  answer(routes.setPlaceKind, { companyId: z.string(), kind: z.string() }, async ({ companyId, kind }, app) => {
    if (!_placeKinds(app.loadConfig()).some(({ key }) => key === kind)) return refuse(400, 'There is no such category.');
    const saved = await app.store.patch('company', companyId, { placeKind: kind, placeKindSet: true });
    return saved ? { ok: true } : refuse(404, 'This place is not on file any more.');
  }),
  answer(routes.inferPlaces, {}, async (_, app) => ({ ok: true, ...(await infer(app)) })),
];
