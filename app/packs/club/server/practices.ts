import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { capital } from '#core/shared/capital.ts';
import { newId, type RecordOf } from '#core/shared/records.ts';
import { dayKey, dayLabel, normal } from '#packs/registry/shared/fields.ts';
import { daysOf, practiceDates } from '../shared/practice-days.ts';
import {
  groupOf,
  type ClubMember,
  type Practice,
  type PracticeSeries,
  type Race,
  type Racers,
  type RollCall,
  type RollMember,
  type SeriesPlan,
} from '../shared/club.ts';
import { today } from './dues.ts';
import { isActive, isRider, num, pointsAt, str, yes } from './records.ts';
import { titles } from './titles.ts';

const isCancelled = ({ status }: Practice): boolean => /cancel/i.test(str(status));
const mostAtOnce = 120;

/**
 * The practices of a series, the entries of a race. A link tells whose they are, also after a rename; the name counts for
 * those without one, since a race that is held each year keeps its name.
 */
function belongingTo<Type extends 'practice' | 'race_entry'>(
  { store }: App,
  type: Type,
  field: 'series' | 'race',
  owner: PracticeSeries | Race,
): RecordOf<Type>[] {
  const linked = new Set(store.getLinked(owner.id));
  const owners = field === 'race' ? 'race' : 'practice_series';
  const isAnothers = (id: string): boolean => store.getLinked(id).some((one) => store.get(owners, one));
  return store.getAll(type).filter(({ id, ...record }) => linked.has(id) || (pointsAt(record, field, owner) && !isAnothers(id)));
}
const practicesOf = (app: App, series: PracticeSeries): Practice[] => belongingTo(app, 'practice', 'series', series);

export function planSeries(app: App, id: string): SeriesPlan | Reply {
  const series = app.store.get('practice_series', id);
  if (!series) return refuse(200, 'no such series');
  const practices = practicesOf(app, series);
  const now = today(app);
  const day = ({ practiceDate }: Practice): string => dayKey(practiceDate);
  const coming = practices.filter((one) => day(one) >= now && !isCancelled(one)).toSorted((a, b) => day(a).localeCompare(day(b)));
  const past = practices.filter((one) => day(one) && day(one) < now);
  const came = past.map(({ attendanceCount }) => num(attendanceCount)).filter((count) => count > 0);
  const held = new Set(practices.map(day));
  const { name, days, startTime, endTime, location, capacity, endDate } = series;
  return {
    ok: true,
    series: {
      id,
      name: str(name),
      days: str(days),
      daysOk: daysOf(days).length > 0,
      startTime: str(startTime),
      endTime: str(endTime),
      location: str(location),
      capacity: num(capacity),
      endDate: str(endDate),
    },
    upcoming: coming.slice(0, 8).map((one) => {
      return {
        id: one.id,
        name: str(one.name),
        date: day(one),
        label: dayLabel(day(one)),
        status: str(one.status),
        attendance: num(one.attendanceCount),
      };
    }),
    counts: {
      total: practices.length,
      upcoming: coming.length,
      past: past.length,
      cancelled: practices.filter(isCancelled).length,
      avgAttendance: came.length ? Math.round(came.reduce((sum, count) => sum + count, 0) / came.length) : 0,
    },
    toMake: practiceDates(series, now, 400).filter((one) => !held.has(one)).length,
  };
}

/** What each practice takes over from its series. */
const copied = ['startTime', 'endTime', 'location', 'group', 'coach', 'capacity'] as const;

/** Practices to come follow their series to another hour or place, but for what was changed on them alone. */
export async function followSeries(app: App, { table, action, record, previous }: Write): Promise<void> {
  if (table !== 'practice_series' || action === 'delete' || !previous) return;
  const [now, before] = [record, previous] as PracticeSeries[];
  const changed = copied.filter((field) => str(now![field]) !== str(before![field]));
  if (!changed.length) return;
  const coming = practicesOf(app, now!).filter(
    ({ practiceDate, status }) => dayKey(practiceDate) >= today(app) && !/done/i.test(str(status)),
  );
  for (const practice of coming) {
    const following = changed.filter((field) => str(practice[field]) === str(before![field]));
    const news = Object.fromEntries(following.map((field) => [field, str(now![field])]));
    await app.store.patch('practice', practice.id, news, { actor: 'system', onlyChanges: true });
  }
}

export async function seriesGenerate(app: App, id: string): Promise<{ ok: true; made: number; dates: string[] } | Reply> {
  const { store } = app;
  const series = store.get('practice_series', id);
  if (!series) return refuse(200, 'no such series');
  if (!practiceDates(series, today(app), 1).length) {
    const isReadable = daysOf(series.days).length > 0;
    return refuse(
      200,
      isReadable ? 'No dates between the start and end date.' : 'Put the days in Days (for example "Tue, Thu") and try again.',
    );
  }
  const held = new Set(practicesOf(app, series).map(({ practiceDate }) => dayKey(practiceDate)));
  const dates = practiceDates(series, today(app), mostAtOnce, (day) => held.has(day));
  const { name = '' } = series;
  const shared = {
    ...Object.fromEntries(copied.map((field) => [field, str(series[field])])),
    series: name,
    seriesRef: `practice_series:${id}`,
    vertical: 'club',
  };
  for (const practiceDate of dates) {
    const own = { name: titles.practice({ series: name, practiceDate }), status: 'Scheduled', practiceDate };
    const practice = await store.put('practice', { id: newId('Practice-'), ...shared, ...own });
    await store.link(practice.id, id);
  }
  return { ok: true, made: dates.length, dates };
}

/** A practice without a group is everybody's, and a member without one comes to all. */
const groupFits = (member: ClubMember, group: string): boolean =>
  !group || !str(member.group) || [group, ...group.split(/[,;/&+]|\sand\s/)].some((one) => normal(one) === normal(member.group));

export function readRollCall(app: App, id: string): RollCall | Reply {
  const practice = app.store.get('practice', id);
  if (!practice) return refuse(200, 'no such practice');
  const present = new Set(practice.attendedIds?.map(String));
  const group = groupOf(practice);
  const members = app.store.getAll('club_member').filter((member) => isActive(member) && groupFits(member, group));
  const list = (wanted: (member: ClubMember) => boolean): RollMember[] =>
    members
      .filter(wanted)
      .map((member) => ({
        id: member.id,
        name: str(member.name),
        group: str(member.group),
        role: str(member.role),
        here: present.has(member.id),
      }))
      .toSorted((a, b) => a.name.localeCompare(b.name));
  const riders = list(isRider);
  const date = dayKey(practice.practiceDate);
  return {
    ok: true,
    practice: {
      id,
      name: str(practice.name),
      date,
      label: dayLabel(date),
      startTime: str(practice.startTime),
      location: str(practice.location),
      status: str(practice.status) || 'Scheduled',
      capacity: num(practice.capacity),
      group,
    },
    riders,
    coaches: list((member) => !isRider(member)),
    here: riders.filter(({ here }) => here).length,
  };
}

export async function rollCallSave(
  app: App,
  { id, status = '', attended }: { id: string; status?: string; attended?: string[] },
): Promise<RollCall | Reply> {
  const { store } = app;
  const before = readRollCall(app, id);
  if (!('riders' in before)) return before;
  // Who has left the club since was there all the same, and has no box to tick any more.
  const listed = new Set([...before.riders, ...before.coaches].map((member) => member.id));
  const gone = store.get('practice', id)?.attendedIds?.filter((one) => !listed.has(one)) ?? [];
  const attendedIds = attended && [...new Set([...attended.map(str).filter(Boolean), ...gone])].slice(0, 500);
  const riders = attendedIds && new Set(store.getAll('club_member').flatMap((member) => (isRider(member) ? member.id : [])));
  await store.patch('practice', id, {
    ...(attendedIds && { attendedIds, attendanceCount: String(attendedIds.filter((one) => riders!.has(one)).length) }),
    ...(/^(?:scheduled|cancelled|done)$/i.test(status) && { status: capital(status.toLowerCase()) }),
  });
  return readRollCall(app, id);
}

export function readRacers(app: App, id: string): Racers | Reply {
  const { store } = app;
  const race = store.get('race', id);
  if (!race) return refuse(200, 'no such race');
  const entries = belongingTo(app, 'race_entry', 'race', race);
  const members = store.getAll('club_member');
  const byId = new Map(members.map((member) => [member.id, member]));
  // Two members may bear one name, so the link tells who is entered.
  const entered = new Set(
    entries.map(
      (entry) => store.getLinked(entry.id).find((one) => byId.has(one)) ?? members.find((member) => pointsAt(entry, 'member', member))?.id,
    ),
  );
  const deadline = dayKey(race.registrationDeadline);
  return {
    ok: true,
    race: {
      id,
      name: str(race.name),
      date: dayKey(race.raceDate),
      deadline,
      deadlineDays: deadline ? Math.round((Date.parse(deadline) - Date.parse(today(app))) / 86_400_000) : null,
      url: str(race.registrationUrl),
      fee: num(race.entryFee),
    },
    entries: entries
      .map(({ id: entryId, member, category, registered, feePaid, place, raceTime }) => {
        return {
          id: entryId,
          member: str(member),
          category: str(category),
          registered: yes(registered),
          feePaid: yes(feePaid),
          place: str(place),
          raceTime: str(raceTime),
        };
      })
      .toSorted((a, b) => a.member.localeCompare(b.member)),
    notYet: members
      .filter((member) => isActive(member) && yes(member.racer) && !entered.has(member.id))
      .map((member) => ({ id: member.id, name: str(member.name), category: str(member.category) }))
      .toSorted((a, b) => a.name.localeCompare(b.name)),
  };
}

export async function enterRacers(app: App, id: string, memberIds: readonly string[] = []): Promise<(Racers & { made: number }) | Reply> {
  const { store } = app;
  const before = readRacers(app, id);
  if (!('notYet' in before)) return before;
  const wanted = before.notYet.filter((member) => !memberIds.length || memberIds.includes(member.id));
  for (const { id: memberId, name: member, category } of wanted) {
    const race = before.race.name;
    const refs = { memberRef: `club_member:${memberId}`, raceRef: `race:${id}` };
    const own = {
      name: titles.race_entry({ member, race }),
      member,
      race,
      ...refs,
      category,
      registered: 'No',
      feePaid: 'No',
      vertical: 'club',
    };
    const entry = await store.put('race_entry', { id: newId('Entry-'), ...own });
    await store.link(entry.id, memberId);
    await store.link(entry.id, id);
  }
  return { ...(readRacers(app, id) as Racers), made: wanted.length };
}

export async function entryPatch({ store }: App, id: string, patch: { [field: string]: unknown }): Promise<{ ok: true } | Reply> {
  if (!store.get('race_entry', id)) return refuse(200, 'no such entry');
  const marks = (['registered', 'feePaid'] as const).flatMap((field) =>
    field in patch ? [[field, yes(patch[field]) ? 'Yes' : 'No']] : [],
  );
  const texts = (['place', 'raceTime', 'category'] as const).flatMap((field) =>
    field in patch ? [[field, str(patch[field]).slice(0, 80)]] : [],
  );
  await store.patch('race_entry', id, Object.fromEntries([...marks, ...texts]) as object);
  return { ok: true };
}
