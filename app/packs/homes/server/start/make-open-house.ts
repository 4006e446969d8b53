/** Holds a home open: the record, its public page, the link for the door and the invitations, each reported by itself. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { homesForSale } from '#day/start/server/door.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { listWith, writeToPeople } from '#packs/events/server/door.ts';
import { type EventRecord, isCalledOff } from '#packs/events/shared/event.ts';
import { publishEvent, sendPageLink } from '#packs/events/shared/routes.ts';
import { clockWords, openHouseFault, openHouseWhen } from '../../shared/open-house.ts';
import { makeOpenHouse, type NewOpenHouse } from '../../shared/start-routes.ts';
import { listings } from '../door.ts';
import { wholeAddress } from '../for-sale.ts';
import { _bzListingCard } from '../zones/home-cards.ts';
import { _bzHeroPhoto } from '../zones/photos.ts';

const openHouses = tableName('open_house');
const source = 'open-house';

/** What the user is told of a mail: who got it, and who didn't. */
function mailedParts(whoGotIt: string, { sent, missed }: { sent: readonly string[]; missed: readonly string[] }): Part[] {
  return [
    ...(sent.length ? [{ ok: true, text: whoGotIt }] : []),
    ...(missed.length ? [{ ok: false, text: `Not written to: ${missed.join(', ')}.` }] : []),
  ];
}
const buyersGot = (what: string, sent: readonly string[]): string => `${counted(sent.length, 'buyer')} got ${what}: ${sent.join(', ')}.`;

/** The one that was set up for these hours before, such as when its page could not go up. */
async function heldThen({ store }: App, listingRef: string, { date, start, kind }: NewOpenHouse): Promise<EventRecord | undefined> {
  const same = (await store.find(openHouses, {
    listingRef,
    date,
    startTime: start,
    openHouseKind: kind,
  } as Partial<AnyRecord>)) as EventRecord[];
  return same.find((house) => !isCalledOff(house));
}

/** An open house that is on file, in the words of its mails. */
interface OpenHouse {
  id: string;
  what: string;
  when: string;
  address: string;
  /** The same one as an earlier try left it. */
  before: EventRecord | undefined;
}

async function putPageUp(app: App, recordId: string, headerImage: string): Promise<{ url: string; parts: Part[] }> {
  const page = await app
    .api(publishEvent, { recordId, ...(headerImage && { headerImage }) })
    .catch((error: unknown) => ({ ok: false as const, error: reasonOf(error) }));
  if (!page.ok) return { url: '', parts: [{ ok: false, text: page.error }] };
  const warnings = page.warning ? [{ ok: false, text: page.warning }] : [];
  return { url: page.url, parts: [{ ok: true, text: 'Its page is live.' }, ...warnings] };
}

/** Invites those who were not asked before; whoever was while there was no page gets its link. */
async function inviteBuyers(app: App, house: OpenHouse, url: string, { invite, note: words }: NewOpenHouse): Promise<Part[]> {
  const { id, what, when, address, before } = house;
  const [knowing, unlinked] = [before?._invited ?? [], before?._withoutLink ?? []];
  const note = (buyer: string, isTold: boolean): Promise<unknown> => {
    const { _invited, _withoutLink } = (app.store.get(openHouses, id) ?? {}) as Partial<EventRecord>;
    const invited = {
      _invited: listWith(_invited, buyer, isTold),
      ...(!url && { _withoutLink: listWith(_withoutLink, buyer, isTold) }),
    };
    return app.store.patch(openHouses, id, invited as Partial<EventRecord>);
  };
  const asked = invite.filter((buyer) => !knowing.includes(buyer));
  const parts: Part[] = [];
  if (asked.length < invite.length)
    parts.push({ ok: null, text: `${counted(invite.length - asked.length, 'buyer')} had the invite before.` });
  if (url && unlinked.length) {
    const linked = await app.api(sendPageLink, { recordId: id });
    const told = linked.ok ? linked : { sent: [], missed: [linked.error] };
    parts.push(...mailedParts(buyersGot('the link that was missing', told.sent), told));
  }
  if (asked.length) {
    const told = await writeToPeople(app, asked, {
      source,
      eventId: id,
      purpose: 'outreach',
      subject: `${what}: ${address}, ${when}`,
      lines: () => [
        `${address} is open on ${when}, and I think it fits what you are looking for. Come by any time.`,
        ...(words ? [words] : []),
        ...(url ? [`All about it: ${url}`] : []),
      ],
      note,
    });
    parts.push(...mailedParts(buyersGot('the invite', told.sent), told));
  }
  return parts;
}

async function sendSignInLink(app: App, { address, when }: OpenHouse, url: string, hosts: readonly string[]): Promise<Part[]> {
  const told = await writeToPeople(app, hosts, {
    source,
    purpose: 'personal',
    subject: `The sign-in link for ${address}`,
    lines: (person) => [
      `Open this at the door on ${when}, and let visitors sign in. Each is added as they arrive.`,
      `${url}${url.includes('?') ? '&' : '?'}door=1&ref=${encodeURIComponent(person.id)}`,
    ],
  });
  return mailedParts(`The sign-in link went to ${told.sent.join(' and ')}.`, told);
}

async function hold(app: App, sent: NewOpenHouse): Promise<{ id: string; url: string; parts: Part[] } | undefined> {
  const { listingId, kind, date, start, end, note, publish, signIn, fromName } = sent;
  const { store, use } = app;
  const listing = use(listings)._bzFindListing(listingId);
  const home = listing && use(homesForSale).summary(listing, listing._type);
  if (!listing || !home) return undefined;
  const address = wholeAddress(home);
  const what = kind === 'broker' ? 'Broker open' : 'Open house';
  const when = openHouseWhen(date, start, end);
  const hosts = sent.hosts.filter((host) => store.get('contact', host));
  const listingRef = `${listing._type}:${listingId}`;
  const before = await heldThen(app, listingRef, sent);
  const { sub: facts } = await _bzListingCard(app, listing);
  const { id } = await store.put(openHouses, {
    ...before,
    id: before?.id ?? newId('Open_house-'),
    name: `${what} — ${home.addr}`,
    listing: text(listing.name) || home.addr,
    listingRef,
    date,
    openHouseDate: date,
    time: `${clockWords(start)} – ${clockWords(end)}`,
    startTime: start,
    endTime: end,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    status: 'Scheduled',
    openHouseKind: kind,
    description: [note, facts, text(listing.description)].filter(Boolean).join('\n\n'),
    address,
    walkIn: true,
    fromName,
    teamRoles: Object.fromEntries(hosts.map((host) => [host, 'host'])),
  } as AnyRecord);
  for (const other of [listingId, ...hosts]) await store.link(id, other);

  const house: OpenHouse = { id, what, when, address, before };
  const parts: Part[] = [{ ok: true, text: `${what} for ${home.addr}: ${when}.` }];
  const page = publish ? await putPageUp(app, id, await _bzHeroPhoto(app, listing._type, listingId)) : { url: '', parts: [] };
  parts.push(...page.parts, ...(await inviteBuyers(app, house, page.url, sent)));
  if (page.url && signIn && hosts.length) parts.push(...(await sendSignInLink(app, house, page.url, hosts)));
  return { id, url: page.url, parts };
}

const ids = z.array(z.string()).max(200);

export const answerMakeOpenHouse: Answered = answer(
  makeOpenHouse,
  {
    listingId: z.string(),
    kind: z.enum(['open', 'broker']),
    date: z.string(),
    start: z.string(),
    end: z.string(),
    note: z.string(),
    hosts: ids,
    publish: z.boolean(),
    signIn: z.boolean(),
    invite: ids,
    fromName: z.string(),
  },
  async (sent, app) => {
    const fault = openHouseFault(sent.date, sent.start, sent.end, localDay(new Date(app.now())));
    if (fault) return refuse(400, fault);
    const made = await hold(app, sent);
    return made ? { ok: true, type: openHouses, ...made } : refuse(404, 'That home is not on file any more.');
  },
);
