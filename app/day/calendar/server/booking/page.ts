/** The page on which visitors book a time with the user. */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { logoOf } from '#mail/mailbox/shared/signature.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import { publishing, turns } from '#zones/hub/server/door.ts';
import { _roomUrl } from '#zones/hub/shared/addresses.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { BookingSettings, OpenSlot } from '../../shared/booking.ts';
import { readBusy } from './busy.ts';
import { _bkDisplayName, _bookingCfg, _bookingSlotsCore, type Span } from './slots.ts';

/** What became of a submission. */
export interface Handled {
  at: string;
  slot: string;
  state: 'booked' | 'lost';
  activityId?: string;
  /** By which the visitor's browser knows it again. */
  ref?: string;
  /** Its mail: to be sent, on its way or gone, or refused for good. */
  mail: 'due' | 'sent' | 'failed';
}
declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    /** Of the booking page: what was done with each submission. */
    bookingLog?: { [key: string]: Handled };
  }
}

const day = 86_400_000;

/** The user's own page first, then those of colleagues whose work they carry on: people hold the links to these. */
export async function bookingPages({ store }: App): Promise<Zone[]> {
  const rows = await store.findLiteSoon('prospect_room', ['entityType', 'handedFrom']);
  const found = rows.filter(({ entityType }) => entityType === 'booking');
  const ownFirst = found.toSorted((a, b) => Number(Boolean(a.handedFrom)) - Number(Boolean(b.handedFrom)));
  return ownFirst.flatMap(({ id }) => store.get('prospect_room', id) ?? []);
}
export const bookingPage = async (app: App): Promise<Zone | undefined> => (await bookingPages(app))[0];

export interface Host {
  name: string;
  org: string;
  email: string;
}
export function hostOf(config: Config): Host {
  const email = config.userEmail || config.gmailEmail || '';
  return {
    email,
    name: ownName(config) || _bkDisplayName(email),
    org: firstText(config, 'myCompany', 'company', 'orgName', 'companyName'),
  };
}

const asTexts = ([from, to]: Span): OpenSlot => ({ s: new Date(from).toISOString(), e: new Date(to).toISOString() });

interface Open {
  bk: BookingSettings;
  slots: OpenSlot[];
  isPartial: boolean;
}
export async function _bookingSlots(app: App, config: Config): Promise<Open> {
  const [bk, now] = [_bookingCfg(config), app.now()];
  if (!bk.windows.length) return { bk, slots: [], isPartial: false };
  const { spans, isPartial } = await readBusy(app, config, now, now + (bk.horizonDays + 1) * day);
  return { bk, slots: _bookingSlotsCore(bk, spans, now).map(asTexts), isPartial };
}

/** Whose slot went to somebody else: their browser had told them that it is booked. */
function refsOfLost(app: App, page: Zone | undefined): string[] {
  const all = Object.values(page?.bookingLog ?? {});
  return all.flatMap(({ state, ref, slot }) => (state === 'lost' && ref && Date.parse(slot) > app.now() ? ref : []));
}

function payloadOf(config: Config, { bk, slots }: Open, lost: string[]): ZonePayload {
  const { name, org } = hostOf(config);
  const { slotMin, location, note, title } = bk;
  const tz = Intl.DateTimeFormat().resolvedOptions().timeZone || '';
  return {
    title: title || `Book time with ${name}`,
    companyName: org,
    sharedBy: { name, company: org, logo: config.roomLogoUrl || logoOf(config) },
    contacts: [],
    tasks: [],
    docs: [],
    updates: [],
    sections: [],
    qa: [],
    blocks: [],
    booking: { host: name, org, slotMin, tz, location, note, slots, lost },
  };
}

export interface Published {
  rec: Zone;
  slots: OpenSlot[];
  bk: BookingSettings;
}
/** Publishes the user's page as the settings and the calendar stand now; one publish at a time. */
export function _bookingPublishCore(app: App): Promise<Published> {
  return app.use(turns)('the booking page', async () =>
    publishPage(app, await _bookingSlots(app, app.loadConfig()), await bookingPage(app)),
  );
}
/** Brings every page that is live up to date. */
export function refreshBookingPages(app: App): Promise<void> {
  return app.use(turns)('the booking page', async () => {
    const open = await _bookingSlots(app, app.loadConfig());
    for (const page of await bookingPages(app)) if (isLive(page)) await publishPage(app, open, page);
  });
}

async function publishPage(app: App, open: Open, page: Zone | undefined): Promise<Published> {
  const config = app.loadConfig();
  const [payload, { name, org }] = [payloadOf(config, open, refsOfLost(app, page)), hostOf(config)];
  const { zone } = await app.use(publishing).publish({
    payload,
    fields: {
      ...(page ? { id: page.id } : { activity: [], bookingLog: {}, createdAt: new Date(app.now()).toISOString() }),
      entityType: 'booking',
      entityId: '',
      title: payload.title ?? '',
      entityName: payload.title ?? '',
    },
    urlOf: (token) => _roomUrl(config, token, ['book', name, org]),
  });
  app.log(`[booking] published ${zone.roomToken} with ${open.slots.length} open slot(s)`);
  return { rec: zone, slots: open.slots, bk: open.bk };
}

export async function takeDownBooking(app: App): Promise<Zone> {
  const [page, ...carriedOn] = await bookingPages(app);
  if (!page?.roomToken) throw new Refusal('The booking page is not published.');
  for (const { id } of [page, ...carriedOn.filter(isLive)]) {
    const { error } = await app.use(publishing).unpublish(id, 'taken down by its owner');
    if (error) app.log(`[booking] the page goes down once the service answers: ${error}`);
  }
  return page;
}

/** The booking page of a lost computer offers the same hours at the one that replaces it. */
export const hoursHandOver: HandOver = {
  kind: 'booking hours',
  async keep(app) {
    const [page, config] = [await bookingPage(app), app.loadConfig()];
    return page && isLive(page) && config.booking ? [JSON.stringify({ ...config.booking, host: hostOf(config).name })] : [];
  },
  async take(app, kept) {
    if (app.loadConfig().booking) return 'have';
    const { host, ...booking } = JSON.parse(kept) as BookingSettings & { host?: string };
    // A title such as "Talk to Tara" is of no use to a colleague.
    const isColleague = host !== undefined && host !== hostOf(app.loadConfig()).name;
    await app.saveConfig((now) => ({ booking: now.booking ?? { ...booking, ...(isColleague && { title: '' }) } }));
    return 'took';
  },
};
