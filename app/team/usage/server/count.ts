import type { App } from '#core/server/app.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { packs } from '#packs/registry/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _zvSendClass, directionOf, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { eventFields, eventRows, eventsPublished, zoneKind, zoneSplit } from '../shared/counts.ts';
import type { UsageCounts } from '../shared/usage-report.ts';

const emailSend = tableName('email_send');
const event = tableName('event');
const marketingEvent = tableName('marketing_event');
const listing = tableName('on_market');
const property = tableName('property');
const showingDay = tableName('showing_day');
const showing = tableName('showing');
export const countedTables: Table[] = [
  'company',
  'shared_room',
  emailSend,
  'contact',
  event,
  marketingEvent,
  'prospect_room',
  listing,
  property,
  showingDay,
  showing,
  'entity_def',
];

type Zones = Pick<
  UsageCounts,
  | 'zonesProspect'
  | 'zonesWork'
  | 'zonesTeam'
  | 'zonesHome'
  | 'zonesLive'
  | 'zonesDown'
  | 'zonesByKind'
  | 'zoneLastPublishedAt'
  | 'zoneLastActivityAt'
  | 'zoneActivity'
>;
const actNames: Partial<Record<string, string>> = {
  view: 'views',
  question: 'questions',
  answer: 'answers',
  request: 'requests',
  see: 'requests',
  star: 'favourites',
  comment: 'comments',
};

async function countZones(app: App): Promise<Zones> {
  const { store } = app;
  const rows = await store.findLiteSoon('prospect_room', ['roomToken', 'unpublishedAt', 'entityType', 'variant', 'publishedAt']);
  const zonesByKind: Zones['zonesByKind'] = {};
  const zoneActivity: Zones['zoneActivity'] = {
    views: 0,
    questions: 0,
    unanswered: 0,
    answers: 0,
    requests: 0,
    favourites: 0,
    comments: 0,
  };
  const add = (what: string, count = 1): number => (zoneActivity[what] = (zoneActivity[what] ?? 0) + count);
  let [zoneLastPublishedAt, zoneLastActivityAt, zonesLive, zonesDown] = ['', '', 0, 0];
  await eachInSteps(rows, (row) => {
    if (!row.roomToken) return;
    const kind = (zonesByKind[String(row.entityType || 'company')] ??= { live: 0, down: 0 });
    kind[isLive(row) ? 'live' : 'down'] += 1;
    if (zoneKind(row) === 'booking') return;
    if (isLive(row)) zonesLive += 1;
    else zonesDown += 1;
    const published = String(row.publishedAt ?? '');
    if (published > zoneLastPublishedAt) zoneLastPublishedAt = published;
  });
  await eachInSteps(await app.use(zoneDesk).events(), ({ kind, done, answered, at }) => {
    // A star that was taken back is none.
    if (done !== false) add(actNames[kind] ?? kind);
    // The owner's answer stands on the page, and is no act.
    if (kind === 'question') add(answered ? 'answers' : 'unanswered');
    if (at > zoneLastActivityAt) zoneLastActivityAt = at;
  });
  return { ...zoneSplit(rows), zonesLive, zonesDown, zonesByKind, zoneLastPublishedAt, zoneLastActivityAt, zoneActivity };
}

/** Drafts and received mail lie in the same table. */
async function countMail({ store }: App): Promise<Pick<UsageCounts, 'emailsSent'>> {
  let emailsSent = 0;
  const fields = ['status', 'kind', 'dir', 'direction', 'sequenceId', 'emlExportedAt', 'sentAt', 'messageId', 'via', 'syncedFromInstall'];
  await eachInSteps(await store.findLiteSoon(emailSend, fields), (row) => {
    const send = row as unknown as AnyMail;
    if (!row['syncedFromInstall'] && directionOf(send, 'email_send') === 'out' && _zvSendClass(send) === 'sent') emailsSent += 1;
  });
  return { emailsSent };
}

type Events = Pick<UsageCounts, 'events' | 'eventsAhead' | 'eventsPublished'>;
async function countEvents({ store, now }: App): Promise<Events> {
  const [generic, marketing] = await Promise.all([event, marketingEvent].map((table) => store.findLiteSoon(table, eventFields)));
  const [rows, today] = [eventRows(generic, marketing), localDay(new Date(now()))];
  const ahead = rows.filter(({ startsAt, date }) => String(startsAt || date || '').slice(0, 10) >= today).length;
  return { events: rows.length, eventsAhead: ahead, eventsPublished: eventsPublished(rows) };
}

type Showings = Pick<UsageCounts, 'showingDays' | 'showingsBooked' | 'zevirChecksLive' | 'zevirChecksClosed' | 'zevirAnswers'>;
/** A day that was taken over from a lost computer was driven there. */
async function countShowings({ store }: App): Promise<Showings> {
  const days = await store.findLiteSoon(showingDay, ['zevirToken', 'zevirClosedAt', 'zevirHandedFrom']);
  const booked = await store.findLiteSoon(showing, ['listingId', 'answers']);
  return {
    showingDays: days.filter((day) => !day.zevirHandedFrom).length,
    showingsBooked: booked.filter(({ listingId }) => listingId).length,
    zevirChecksLive: days.filter((day) => day.zevirToken && !day.zevirClosedAt).length,
    zevirChecksClosed: days.filter((day) => day.zevirToken && day.zevirClosedAt).length,
    zevirAnswers: booked.filter(({ answers }) => answers && answers !== '{}').length,
  };
}

type Shares = Pick<UsageCounts, 'outboundShares' | 'sharedRoomCount'>;
async function countShares({ store, loadConfig }: App): Promise<Shares> {
  const { installId } = loadConfig();
  const rooms = (await store.findLiteSoon('shared_room', ['ownerInstallId', 'deleted', 'draft'])).filter((room) => !room.deleted);
  const own = rooms.filter((room) => !room.draft && (!room.ownerInstallId || room.ownerInstallId === installId));
  return { outboundShares: own.length, sharedRoomCount: rooms.length };
}

/** Counts the book; what one table comes to is kept until that table changes. */
export function makeCount(app: App): () => Promise<UsageCounts> {
  const { store } = app;
  const kept = <Counts>(name: string, tables: Table[], count: (app: App) => Promise<Counts>): (() => Promise<Counts>) =>
    keptBy(
      app,
      `usage of ${name}`,
      () => [localDay(new Date(app.now())), ...tables.map((table) => store.tableVersion(table))].join('.'),
      () => count(app),
    );
  const mail = kept('mail', [emailSend], countMail);
  const zones = kept('zones', ['prospect_room'], countZones);
  const events = kept('events', [event, marketingEvent], countEvents);
  const showings = kept('showings', [showingDay, showing], countShowings);
  const shares = kept('shares', ['shared_room'], countShares);
  return async () => ({
    ownedAccounts: store.count('company'),
    listings: store.count(listing),
    properties: store.count(property),
    ...(await mail()),
    ...(await zones()),
    ...(await events()),
    ...(await showings()),
    ...(await shares()),
    packs: packsOf(app),
  });
}

export function packsOf(app: App): UsageCounts['packs'] {
  const loaded = [...app.use(packs).loaded];
  const syncedAt = loaded
    .map(([, { at }]) => at)
    .sort()
    .at(-1);
  return {
    loaded: Object.fromEntries(loaded.map(([id, { version }]) => [id, version])),
    reads: app.loadConfig().statPackReads ?? {},
    ...(syncedAt && { syncedAt }),
  };
}
