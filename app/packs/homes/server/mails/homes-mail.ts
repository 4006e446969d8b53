/** The mails that bring homes to one buyer: how each is written, and how it follows the market until it leaves. */
import type { App } from '#core/server/app.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { activeStatuses, hasStatus, type ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { _bnCriteria } from '../../shared/criteria.ts';
import { homeLabel, listingStatus, propertyIdOf } from '../../shared/listing.ts';
import { _bnScore, _lbWhyMiss } from '../../shared/score.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { buyerPages, listings, market, type Home } from '../door.ts';
import { isSearching, searches } from '../matching/searches.ts';
import { _mqBlock, _mqBody, _mqCompose, _mqEnsureTemplate, _mqSubject, signedBy } from './matches-mail.ts';

/** The buyer's own link to their live page; empty without one. */
export function zoneOf(app: App, contactId: string): string {
  const live = app
    .use(buyerPages)
    ._mqRooms()
    .find(({ linked }) => linked.includes(contactId));
  const zone = live && app.store.get('buyer_zone', live.zoneId);
  return text(zone?.zoneLinks?.[contactId]) || text(zone?.zoneUrl);
}

/** A home as mails to buyers show it. */
export function homeBlock({ id, address, town, price, property, listing }: Home, why: string[], zoneUrl: string): string {
  const fact = (field: string): string => firstText(property ?? {}, field);
  const isTaken = /pending|under contract|contingent/i.test(listingStatus(listing));
  const url = zoneUrl && `${zoneUrl}#home=${encodeURIComponent(id)}`;
  return _mqBlock({
    address,
    town,
    price: _sdMoney(price),
    beds: fact('beds'),
    baths: fact('baths'),
    sqft: fact('sqft'),
    propertyType: [fact('propertyType'), isTaken && 'under contract'].filter(Boolean).join(' · '),
    // What speaks against it is for the agent.
    why: why.filter((reason) => !_lbWhyMiss(reason) && !reason.startsWith('not seen')).map((reason) => reason.replace(/^has: /, '')),
    url,
  });
}

/** What a home is called that may have left the market. */
export function labelOf({ store, use }: App, listingId: string): string {
  const listing = use(listings)._bzFindListing(listingId);
  return (listing && homeLabel(listing, store.get('property', propertyIdOf(listing)))) || 'A home';
}

/** The texts as they go into the queue. The copies tell whether the user has edited them since. */
type Written = Required<Pick<ScheduledEmail, 'inlineSubject' | 'inlineBody' | 'subject' | 'body'>>;

export async function writeHomesMail(
  app: App,
  contact: Contact,
  homes: readonly Home[],
): Promise<Written & { zone: boolean; note?: string }> {
  const needs = (await app.use(searches)._bnNeedsForContact(contact.id)).filter(isSearching).map(_bnCriteria);
  const whyOf = ({ listing, property }: Home): string[] => {
    const [best] = needs.map((need) => _bnScore(need, listing, property)).toSorted((a, b) => b.score - a.score);
    return best?.why ?? [];
  };
  const zoneUrl = zoneOf(app, contact.id);
  const blocks = homes.map((home) => homeBlock(home, whyOf(home), zoneUrl));
  const firstAddress = homes[0]?.address ?? '';
  const signature = signedBy(app.loadConfig());
  const context = { first: greetedAs(contact), count: homes.length, blocks, zoneUrl, signature, firstAddress };
  const template = await _mqEnsureTemplate(app);
  const composed = _mqCompose(template, context);
  const { subject, body } = composed ?? {
    subject: _mqSubject(homes.length, firstAddress),
    body: `${_mqBody(context.first, blocks, '', zoneUrl)}${signature}`,
  };
  const note = !composed && template && 'The New matches template has no {{homes}} in it, so the usual text was written.';
  return { inlineSubject: subject, inlineBody: body, subject, body, zone: zoneUrl !== '', ...(note && { note }) };
}

/** Whoever has found a home is sent no others until the agent says so. */
export async function holdHomesMails({ store, use, now }: App, contactId: string): Promise<void> {
  const held = { status: 'paused', pausedAt: new Date(now()).toISOString(), pauseReason: 'They are buying a home' } as const;
  for (const row of await store.find('scheduled_email', { contactId, kind: 'matches' }))
    if (hasStatus(row, activeStatuses)) await use(sendQueue).change(row.id, activeStatuses, held);
}

/** A home that was sold meanwhile leaves the mails that still wait, and a new price stands in them. One that the user edited is held, and says why. */
export async function followMarket(app: App): Promise<void> {
  const { store } = app;
  const { byId } = await app.use(market)();
  const queue = app.use(sendQueue);
  for (const { id, kind, status } of store.findLite('scheduled_email', ['kind', 'status'])) {
    if (kind !== 'matches' || !hasStatus({ id, status } as ScheduledEmail, activeStatuses)) continue;
    const row = store.get('scheduled_email', id);
    const contact = row && store.get('contact', row.contactId ?? '');
    if (!contact) continue;
    const { matchListingIds = [] } = row;
    const homes = matchListingIds.flatMap((one) => byId.get(one) ?? []);
    const gone = matchListingIds.filter((one) => !byId.has(one));
    const pauseReason = `No longer for sale: ${gone.map((one) => labelOf(app, one)).join(', ')}`;
    if (!homes.length) await queue.cancel([row], pauseReason);
    else if (row.inlineBody === row.body) {
      const { inlineSubject, inlineBody, subject, body } = await writeHomesMail(app, contact, homes);
      const isOwnSubject = row.inlineSubject !== row.subject;
      const words = { inlineBody, body, ...(!isOwnSubject && { inlineSubject, subject }) };
      if (body !== row.body) await queue.change(id, activeStatuses, { ...words, matchListingIds: homes.map((home) => home.id) });
    } else if (gone.length && row.pauseReason !== pauseReason)
      await queue.change(id, activeStatuses, { status: 'paused', pausedAt: new Date(app.now()).toISOString(), pauseReason });
  }
}
