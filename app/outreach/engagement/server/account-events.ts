/** What one account's side did, read from its own rows alone and without the bodies of mails. */
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { deals } from '#book/deals/server/door.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import { isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import { taggedPeople, type Note } from '#book/notes/shared/note.ts';
import { _zvNoteIsTx } from '#book/notes/shared/row.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { accountMail, type AccountMail } from '#mail/mailbox/server/door.ts';
import { _mailHappened, directionOf, otherAddress, timeOf, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity, isOfOwnFirm, type MailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { addressesOf } from '#outreach/tracking/shared/engagement.ts';
import { _trackOpenSuspect, _trackParseTs } from '#outreach/tracking/shared/open-suspect.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import { _roomInternalView, isHousekeeping, isOwn, meOf, viewerOf, type Act, type Me } from '#zones/hub/shared/acts.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { Signs } from '../shared/account-engagement.ts';
import { heldActivity } from '../shared/contact-comm.ts';
import type { EngagementEvent } from '../shared/cycles.ts';
import { theyTexted } from './communication.ts';

interface Filed {
  companyId?: string | undefined;
  contactId?: string | undefined;
  contactIds?: string[] | undefined;
  entityType?: string | undefined;
  entityId?: string | undefined;
}
const peopleNamedBy = ({ contactId, contactIds, entityType, entityId }: Filed): string[] =>
  [contactId, ...(Array.isArray(contactIds) ? contactIds : []), entityType === 'contact' ? entityId : ''].flatMap((id) => id || []);

/** Newsletters, absence notes, notices and bounces were written by nobody. */
function mailEvent(mail: AnyMail, table: MailTable): Omit<EngagementEvent, 'who'> | undefined {
  if (!_mailHappened(mail) || !isWritten(mail) || mail.sentBySystem) return undefined;
  return { at: timeOf(mail), kind: directionOf(mail, table) };
}

function trackedEvents(row: EmailTrack): Omit<EngagementEvent, 'who'>[] {
  const event = (kind: string, time: unknown, n = 0): EngagementEvent[] =>
    n > 0 && _trackParseTs(time) > 0 ? [{ kind, at: new Date(_trackParseTs(time)).toISOString(), n }] : [];
  if (row.clickSuspect || row.unsubscribedAt) return [];
  const opens = _trackOpenSuspect(row) ? [] : event('open', row.lastOpenAt || row.firstOpenAt, row.openCount);
  return [...opens, ...event('click', row.lastClickAt || row.firstClickAt, row.clickCount)];
}

/** What is known of a reader, the surest first; nothing of one without a personal link who gave no name. */
function readerKeys(zone: Zone, { ref, email, name }: Partial<Act>): (string | undefined)[] {
  const viewer = viewerOf(zone, ref);
  return [viewer?.email, email, viewer?.id, viewer?.name, name === 'Prospect' ? '' : name];
}

export interface AccountEvents extends Signs {
  events: EngagementEvent[];
  /** Only the people on the deal count, and not all of the account's. */
  isDealsOwn: boolean;
}

/** The people who count, and which rows are about them. */
interface TheirSide {
  belongs(row: Filed): boolean;
  /** One person is one, whether a row knows them by id, address or name; the surest first. */
  whoOf(...known: (string | undefined)[]): string;
}

function sideOf(people: readonly Contact[], isDealsOwn: boolean): TheirSide {
  const ids = new Set(people.map(({ id }) => id));
  const keys = new Map(
    people.flatMap((one) => [one.id, ...addressesOf(one), one.name].map((key) => [key?.toLowerCase(), one.id] as const)),
  );
  return {
    belongs(row) {
      const named = peopleNamedBy(row);
      return named.some((id) => ids.has(id)) || !isDealsOwn || !named.length;
    },
    whoOf: (...known) => known.map((key) => key && keys.get(key.toLowerCase())).find(Boolean) || known.find(Boolean) || '',
  };
}

function mailEvents(
  mail: AccountMail,
  tracked: readonly EmailTrack[],
  own: MailIdentity,
  { belongs, whoOf }: TheirSide,
): EngagementEvent[] {
  // What the app sent comes back from the mailbox as a copy.
  const events = new Map<string, EngagementEvent>();
  // How many links of each tell of a click.
  const links = new Map(tracked.map((row) => [row.id, row.links?.length ?? 1]));
  for (const table of ['email', 'email_send'] as const) {
    for (const one of mail[table] as AnyMail[]) {
      const [event, address] = [belongs(one) && mailEvent(one, table), one.addr || otherAddress(one)];
      // A colleague who wrote to them, with a copy to the user, is nobody of theirs.
      if (!event || (event.kind === 'in' && isOfOwnFirm(own, address))) continue;
      events.set(one.messageId || one.id, { ...event, who: whoOf(address, one.contactId), n: links.get(one.trackId ?? '') ?? 0 });
    }
  }
  return [...events.values()];
}

/** Meetings that were held, and calls that somebody answered. */
function heldEvents(activity: Activity, { whoOf }: TheirSide): EngagementEvent[] {
  const done = heldActivity(activity);
  const isCall = /call/i.test(activity.activityType ?? '') && !/voicemail|no answer|missed/i.test(activity.outcome ?? '');
  const kind = done?.counts.includes('meetings') ? 'meeting' : isCall ? 'call' : '';
  // The others who took part count as people, and not as further meetings.
  const [first = '', ...others] = new Set(peopleNamedBy(activity));
  const at = done?.at;
  return at && kind ? [{ at, kind, who: whoOf(first) }, ...others.map((id) => ({ at, kind: 'also', who: whoOf(id) }))] : [];
}

/** Meetings that only a note tells of, and texts that they sent. */
function notedEvents(notes: readonly Note[], activities: readonly Activity[], { belongs, whoOf }: TheirSide): EngagementEvent[] {
  const held = activities.filter((activity) => heldActivity(activity)?.counts.includes('meetings'));
  const days = new Set(held.map((one) => _cfDayOf(heldActivity(one)?.at ?? '')));
  // A meeting may be written down days later: then its note names it. Where the own side was among itself, they did nothing.
  const ids = new Set([...held, ...activities.filter(isAmongUs)].map(({ id }) => id));
  const isKnown = ({ activityId = '' }: Note, at: string): boolean => ids.has(activityId) || days.has(_cfDayOf(at));
  const named = notes.map((note) => ({ ...note, contactIds: taggedPeople(note) }));
  return named.filter(belongs).flatMap((note): EngagementEvent[] => {
    const [at, who] = [firstText(note, 'meetingDate', 'date', 'createdAt'), whoOf(peopleNamedBy(note)[0])];
    const isMeeting = _zvNoteIsTx(note) || note.kind === 'meeting';
    if (isMeeting && !isKnown(note, at)) return [{ at, kind: 'meeting', who }];
    return theyTexted(note) ? [{ at, kind: 'in', who }] : [];
  });
}

/** What they did on a page, without the user's own looks at it. */
function zoneEvents(zone: Zone, config: Config, me: Me, { whoOf }: TheirSide): EngagementEvent[] {
  const theirs = (zone.activity ?? []).filter(
    (act) => !isHousekeeping(act) && !_roomInternalView(zone, config, act) && !isOwn(zone, act, me),
  );
  return theirs.map(({ at, kind, ...act }) => ({
    at,
    kind: kind === 'view' ? 'zoneVisit' : 'zoneAct',
    who: whoOf(...readerKeys(zone, act)),
  }));
}

/** Without a deal, everybody at the account counts. */
export async function eventsFor(app: App, companyId: string, deal?: Opportunity): Promise<AccountEvents> {
  const { store } = app;
  const config = app.loadConfig();
  const own = _ownMailIdentity(config);
  const me = meOf(config, own);
  const onDeal = deal ? app.use(deals).peopleOn(deal) : [];
  const isDealsOwn = onDeal.length >= 2;
  const people = isDealsOwn ? onDeal : await store.find('contact', { companyId });
  const side = sideOf(people, isDealsOwn);

  const ids = people.map(({ id }) => id);
  const dealIds = (await store.find('opportunity', { companyId })).map(({ id }) => id);
  const [mail, activities, notes, tracked, zones] = await Promise.all([
    app.use(accountMail)(companyId, people),
    activitiesWith(store, ids, { companyId: [companyId], entityId: [companyId, ...ids] }),
    store.findAny('note', { companyId: [companyId], contactId: ids, entityId: [companyId, ...ids] }),
    store.findAny('email_track', { contactId: ids, toKey: people.flatMap(addressesOf) }),
    store.findAny('prospect_room', { entityId: [companyId, ...dealIds, ...ids] }),
  ]);

  const theirs = activities.filter(side.belongs);
  const shared = zones.filter(({ variant }) => variant !== 'team');
  const events = [
    ...mailEvents(mail, tracked, own, side),
    ...theirs.flatMap((activity) => heldEvents(activity, side)),
    ...notedEvents(notes, theirs, side),
    ...tracked.flatMap((row) => trackedEvents(row).map((event) => ({ ...event, who: side.whoOf(row.contactId, row.toKey) }))),
    ...shared.flatMap((zone) => zoneEvents(zone, config, me, side)),
  ];
  return { events, isDealsOwn, hasZone: shared.some(isLive), hasTracking: tracked.length > 0 };
}
