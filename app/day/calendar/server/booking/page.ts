/** The page on which visitors book a time with the user. */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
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

export async function bookingPage({ store }: App): Promise<Zone | undefined> {
  const rows = await store.findLiteSoon('prospect_room', ['entityType']);
  const found = rows.find(({ entityType }) => entityType === 'booking');
  return (found && store.get('prospect_room', found.id)) ?? undefined;
}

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
    sharedBy: { name, company: org, logo: config.roomLogoUrl ?? '' },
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
/** Publishes the page as the settings and the calendar stand now; there is one page, so one publish at a time. */
export function _bookingPublishCore(app: App): Promise<Published> {
  return app.use(turns)('the booking page', () => publishPage(app));
}

async function publishPage(app: App): Promise<Published> {
  const config = app.loadConfig();
  const open = await _bookingSlots(app, config);
  const page = await bookingPage(app);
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
  const page = await bookingPage(app);
  if (!page?.roomToken) throw new Refusal('The booking page is not published.');
  const { error } = await app.use(publishing).unpublish(page.id, 'taken down by its owner');
  if (error) app.log(`[booking] the page goes down once the service answers: ${error}`);
  return page;
}

/** The booking page of a lost computer offers the same hours at the one that replaces it. */
export const hoursHandOver: HandOver = {
  kind: 'booking hours',
  async keep(app) {
    const [page, { booking }] = [await bookingPage(app), app.loadConfig()];
    return page && isLive(page) && booking ? [JSON.stringify(booking)] : [];
  },
  async take(app, kept) {
    if (app.loadConfig().booking) return 'have';
    await app.saveConfig((now) => ({ booking: now.booking ?? JSON.parse(kept) }));
    return 'took';
  },
};
