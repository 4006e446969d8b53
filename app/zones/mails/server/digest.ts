import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import { seriesResults, type SeriesAct } from '#zones/campaigns/server/door.ts';
import { zoneActivity, zoneDesk } from '#zones/hub/server/door.ts';
import { _roomInternalView, viewerOf } from '#zones/hub/shared/acts.ts';
import { _roomPreviewUrl, personalLink } from '#zones/hub/shared/addresses.ts';
import { verbOf, type ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { authorOf } from '#zones/hub/shared/threads.ts';
import { daysOpen, type Zone } from '#zones/hub/shared/zone.ts';
import { addressList, hourOf, plainAddress } from '../shared/digest.ts';
import { coveredZones, type CoveredZone, nameOf, recipientsOf } from './audience.ts';
import {
  attentionVerbs,
  digestHtml,
  digestText,
  timeInZone,
  type Deed,
  type Digest,
  type DigestPerson,
  type DigestZone,
} from './digest-html.ts';
import { openedBy } from './open-reminder.ts';

const day = 86_400_000;
const isoOf = (time: number): string => new Date(time).toISOString();
const minutesOf = (ms = 0): number => Math.round(ms / 60_000);
const latest = (times: (string | undefined)[]): string => times.reduce<string>((last, time = '') => (time > last ? time : last), '');

function deedsOf(acts: ZoneEvent[]): Deed[] {
  const labelOf = (act: ZoneEvent): string => firstText(act, 'label', 'formTitle', 'text');
  // Numbers that were only saved were not sent.
  const didOf = (act: ZoneEvent): string | undefined => act.did || (act.requested === false ? verbOf(act) : undefined);
  const alike = Map.groupBy(
    acts.filter(({ kind }) => kind !== 'view'),
    (act) => `${act.kind} ${didOf(act)} ${labelOf(act)}`,
  );
  return [...alike.values()].flatMap(([first, ...more]) =>
    first
      ? { kind: first.kind, did: didOf(first), lbl: labelOf(first), n: more.length + 1, at: latest([first, ...more].map(({ at }) => at)) }
      : [],
  );
}

/** A zone without its owner's side: neither what they read nor what they left unopened is news. */
function ofReaders(zone: Zone, config: Config): Zone {
  const only = <Value>(byRef: Record<string, Value> = {}): Record<string, Value> =>
    Object.fromEntries(Object.entries(byRef).filter(([ref]) => !_roomInternalView(zone, config, { kind: 'view', at: '', ref })));
  return { ...zone, engage: only(zone.engage), content: { ...zone.content, viewers: only(zone.content?.viewers) } };
}

/** When somebody first opened the invite and clicked through, where that was after `since`. */
function inviteTimes(invites: EmailTrack[], email: string | undefined, since: string): { inviteOpenedAt: string; inviteClickedAt: string } {
  const theirs = invites.filter(({ toKey }) => toKey === plainAddress(email));
  const fresh = (times: unknown[]): string => latest(times.map((time) => (typeof time === 'string' && time > since ? time : '')));
  return {
    inviteOpenedAt: fresh(theirs.map(({ firstOpenAt }) => firstOpenAt)),
    inviteClickedAt: fresh(theirs.map(({ firstClickAt, clickSuspect }) => !clickSuspect && firstClickAt)),
  };
}

function peopleOf(zone: Zone, acts: ZoneEvent[], invites: EmailTrack[], since: string, series: readonly SeriesAct[]): DigestPerson[] {
  const byReader = Map.groupBy(acts, (act) => (viewerOf(zone, act.ref) && act.ref) || `~${authorOf(zone, act).toLowerCase()}`);
  return [...new Set([...byReader.keys(), ...Object.keys(zone.content?.viewers ?? {})])].flatMap((ref) => {
    const [viewer, theirs = []] = [viewerOf(zone, ref), byReader.get(ref)];
    const invite = inviteTimes(invites, viewer?.email, since);
    const mails = series.filter((act) => act.ref === ref).map(({ kind, label, at }) => ({ kind, lbl: label, at, n: 1 }));
    if (!theirs.length && !mails.length && !invite.inviteOpenedAt && !invite.inviteClickedAt) return [];
    return {
      name: viewer?.name || viewer?.email || (theirs[0] ? authorOf(zone, theirs[0]) : 'Someone'),
      ...invite,
      actions: [...mails, ...deedsOf(theirs)],
      visits: theirs.filter(({ kind }) => kind === 'view').length,
      mins: minutesOf(zone.engage?.[ref]),
      lastAt: latest(theirs.map(({ at }) => at)),
    };
  });
}

function sectionOf(zone: Zone, acts: ZoneEvent[], people: DigestPerson[], now: number): DigestZone {
  const lead = nameOf(zone);
  const daysLeft = daysOpen(zone, now);
  const notice = daysLeft >= 0 && daysLeft <= 7 && `This zone expires ${daysLeft ? `in ${counted(daysLeft, 'day')}` : 'today'}.`;
  const times = Object.values(zone.engage ?? {}).filter((ms) => ms > 0);
  const never = Object.entries(zone.content?.viewers ?? {}).filter(
    ([ref, { name }]) => zone.inviteLog?.[ref]?.at && !openedBy(zone, ref, name),
  );
  return {
    lead,
    sub: zone.title === lead ? '' : (zone.title ?? ''),
    url: zone.url ?? '',
    ...(notice && { expText: notice, expHtml: `<p style="color:#b45309">${notice}</p>` }),
    people,
    hot: deedsOf(acts.filter(({ kind, label }) => label && attentionVerbs.has(kind))).sort((a, b) => (b.n ?? 1) - (a.n ?? 1)),
    totalMin: minutesOf(times.reduce((sum, ms) => sum + ms, 0)),
    peopleCount: times.length,
    never: never.map(([, { name, email }]) => name || email || 'Someone'),
  };
}

/** By address, the page as its own side opens it: its owner with their key, which counts as no visit, and others under their names. */
function ownLinks({ url = '', previewKey, content }: Zone, owner: string): Map<string, string> {
  const readers = Object.entries(content?.viewers ?? {}).map(([ref, { email }]) => [plainAddress(email), personalLink(url, ref)] as const);
  return new Map(url ? [...readers, ...(previewKey ? [[owner, _roomPreviewUrl(url, previewKey)] as const] : [])] : []);
}

interface ActiveZone {
  section: DigestZone;
  links: Map<string, string>;
}

type Automations = NonNullable<Digest['automations']> & { until: string };

async function automationsSince({ store }: App, since: string): Promise<Automations> {
  const all = await store.findLiteSoon('automation_run', ['at', 'event', 'ruleName']);
  const runs = all.filter(({ at, event }) => String(at) > since && String(event).startsWith('zone.'));
  const byRule = Map.groupBy(runs, ({ ruleName }) => String(ruleName || 'Automation'));
  return {
    runs: runs.length,
    byRule: Object.fromEntries([...byRule].map(([name, { length }]) => [name, length])),
    until: latest([since, ...runs.map(({ at }) => String(at))]),
  };
}

/** The zones in which something happened after `since`, and the time of the newest thing told. */
async function activeZones(app: App, ids: string[], since: string): Promise<{ active: Map<string, ActiveZone>; until: string }> {
  const config = app.loadConfig();
  const fresh = Map.groupBy(
    (await app.use(zoneDesk).events()).filter(({ at }) => at > since),
    ({ roomId }) => roomId,
  );
  const invites = Map.groupBy(await app.store.find('email_track', { via: 'zone_invite' }), ({ entityId }) => entityId);
  const active = new Map<string, ActiveZone>();
  for (const id of ids) {
    await pause();
    const zone = app.store.get('prospect_room', id);
    if (!zone) continue;
    const acts = (fresh.get(id) ?? []).filter((act) => act.kind !== 'answer' && !_roomInternalView(zone, config, act));
    const series = app.use(seriesResults).digestActs(id, since);
    const theirs = ofReaders(zone, config);
    const people = peopleOf(theirs, acts, invites.get(zone.entityId) ?? [], since, series);
    const links = ownLinks(zone, plainAddress(config.userEmail));
    if (people.length) active.set(id, { section: sectionOf(theirs, acts, people, app.now()), links });
  }
  const told = [...active.values()].flatMap(({ section }) => section.people);
  return {
    active,
    until: latest([
      since,
      ...told.flatMap((one) => [one.lastAt, one.inviteOpenedAt, one.inviteClickedAt, ...one.actions.map(({ at }) => at)]),
    ]),
  };
}

/** When the latest digest was due: a computer that was off at that hour sends it when it is on again. */
function lastDue(now: Date, hour: number): Date {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - (now.getHours() < hour ? 1 : 0), hour);
}

/** What every digest of a day says alike. */
type ForAll = Omit<Digest, 'zones' | 'forOwner'>;

/** Mails each person the zones that concern them. Gives whether there was something to send, and none of it went out. */
async function mailDigests(app: App, covered: CoveredZone[], active: Map<string, ActiveZone>, digest: ForAll): Promise<boolean> {
  const config = app.loadConfig();
  const off = addressList(config.zoneDigestOff);
  const results: boolean[] = [];
  for (const { email, auto } of await recipientsOf(app, covered)) {
    const zones = covered.flatMap(({ row, audience }): DigestZone[] => {
      const { section, links } = (audience.has(email) && active.get(row.id)) || {};
      return section ? [{ ...section, url: links?.get(email) ?? section.url }] : [];
    });
    if (!zones.length || (auto && off.includes(email))) continue;
    const theirs = { ...digest, zones, forOwner: email === plainAddress(config.userEmail) };
    const mail = {
      purpose: auto ? ('outreach' as const) : ('service' as const),
      to: email,
      subject: `Zones: ${zones[0]?.lead}${zones.length > 1 ? ` and ${zones.length - 1} more` : ''} had activity`,
      text: digestText(theirs),
      html: digestHtml(theirs),
      fromName: config.userName ?? '',
      kind: 'zone_digest',
    };
    const answer = await app.use(systemMail)._sendSystemEmail(config, mail);
    if (!answer.ok) app.log(`[zones] a digest was not sent: ${answer.error}`);
    if (answer.ok || answer.outcome !== 'held') results.push(answer.ok || answer.outcome === 'unknown');
  }
  return results.length > 0 && !results.includes(true);
}

async function sweep(app: App): Promise<void> {
  const [config, now] = [app.loadConfig(), new Date(app.now())];
  const { zoneDigestDay = '', zoneDigestUntil = '', zoneDigestRunsUntil = '' } = config;
  const hour = hourOf(config.zoneDigestHour);
  const due = lastDue(now, hour);
  const dueDay = localDay(due);
  if (!config.zoneDigestEnabled || zoneDigestDay >= dueDay) return;
  // One that was just turned on waits for its hour.
  if (!zoneDigestDay && dueDay < localDay(now)) return void (await app.saveConfig({ zoneDigestDay: dueDay }));

  const covered = await coveredZones(app);
  let pulled = 0;
  for (const { row } of covered) if ((await app.use(zoneActivity)._roomPullMerge(config, row)).ok) pulled += 1;
  // Out of reach is not quiet: the next sweep tries again.
  if (covered.length && !pulled) return;

  // Acts bear the service's time, so the digest goes on from the newest one told, and not from this computer's clock.
  const since = zoneDigestUntil ? latest([zoneDigestUntil, isoOf(app.now() - 7 * day)]) : isoOf(due.getTime() - day);
  const ids = covered.map(({ row }) => row.id);
  const { active, until } = await activeZones(app, ids, since);
  const automations = await automationsSince(app, latest([since, zoneDigestRunsUntil]));
  const runsUntil = active.size ? automations.until : zoneDigestRunsUntil;
  // What is told now counts as told before it is mailed, so that a crash sends nothing twice.
  await app.saveConfig({ zoneDigestDay: dueDay, zoneDigestUntil: until, zoneDigestRunsUntil: runsUntil });
  const hasFailed = await mailDigests(app, covered, active, { sinceText: timeInZone(since), hour, automations });
  if (hasFailed) await app.saveConfig({ zoneDigestDay, zoneDigestUntil, zoneDigestRunsUntil });
}

export const digestSweeps: Service<{ running: boolean }> = service('the zones digest');

/** Sends the day's digest once its hour has come. The pulls may outlast the timer, so one runs at a time. */
export async function _zoneDigestSweep(app: App): Promise<void> {
  const state = app.use(digestSweeps);
  if (state.running) return;
  state.running = true;
  try {
    await sweep(app);
  } finally {
    state.running = false;
  }
}
