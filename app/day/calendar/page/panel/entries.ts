import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { daysOf } from '../../shared/activity-days.ts';
import type { ShownActivity } from '../../shared/activity-routes.ts';
import { wordsOf } from '../../shared/activity-types.ts';
import type { ShownEvent, ShownFeed } from '../../shared/feeds.ts';
import { _actDateKeyLocal, _actDaySpan, daysAfter, noonOf } from './days.ts';
import { on } from '#core/page/handlers.ts';

/** One thing on the calendar: an activity, or an event of a subscribed calendar. */
export interface Entry extends Partial<Pick<ShownEvent, 'calName' | 'gid' | 'uid' | 'meetUrl' | 'url' | 'guests' | 'description' | 'of'>> {
  /** Its place in `_actState.events`, by which a click names it. */
  _i: number;
  kind: 'activity' | 'feed';
  ref?: ShownActivity;
  /** Its key in the legend. */
  source: string;
  dateKey: string;
  /** Its last day, when it runs over several. */
  endKey: string;
  startMs: number;
  endMs: number | undefined;
  allDay: boolean;
  title: string;
  color: string;
  done: boolean;
  sub: string;
  /** The Google calendar that holds this meeting too. */
  onGoogle?: string;
}
export interface DayEntry extends Entry {
  _spanIdx?: number;
  _spanLen?: number;
  /** When it ends on this day, which is its last. */
  _until?: number | undefined;
}

export type View = 'month' | 'week' | 'list';
interface State {
  view: View;
  /** A day of the month or week that shows. */
  cursor: Date;
  loaded: boolean;
  /** The subscribed calendars have not answered yet. */
  isReading: boolean;
  feeds: ShownFeed[];
  events: Entry[];
  hidden: Set<string>;
  openOnly: boolean;
  /** Why the user's own activities could not be read. */
  failure: string;
  /** Why the subscribed calendars could not be read; what was known of them stays. */
  feedFailure: string;
}
export const _actState: State = {
  view: 'month',
  cursor: new Date(),
  loaded: false,
  isReading: false,
  feeds: [],
  events: [],
  hidden: new Set(),
  openOnly: false,
  failure: '',
  feedFailure: '',
};

export const ownSource: ShownFeed = { id: 'activities', name: 'My activities', color: '#7b6dff', error: '' };

export const typeOf = ({ activityType, type }: Activity): string => activityType || type || '';
export const notesOf = ({ notes, description, details }: Activity): string => notes || description || details || '';

export function _actActivityColor(activity: Activity): string {
  const type = typeOf(activity).toLowerCase();
  if (isOver(activity)) return '#22c55e';
  if (/meeting|demo/.test(type)) return '#f59e0b';
  if (type.includes('call')) return '#3b82f6';
  return type.includes('email') ? '#a78bfa' : ownSource.color;
}

function ofActivity(activity: ShownActivity): Entry {
  const [days, start] = [daysOf(activity), Date.parse(activity.meetingStart ?? '')];
  const allDay = activity.allDay === true || Number.isNaN(start);
  return {
    _i: 0,
    kind: 'activity',
    ref: activity,
    source: ownSource.id,
    ...days,
    startMs: allDay ? Date.parse(`${days.dateKey}T00:00`) : start,
    endMs: Date.parse(activity.meetingEnd ?? '') || undefined,
    allDay,
    title: activity.subject || activity.title || wordsOf(typeOf(activity)) || 'Activity',
    color: _actActivityColor(activity),
    done: isOver(activity),
    sub: [activity._contactName, activity._companyName, activity.entityName, activity._doneBy].filter(Boolean).join(' · '),
  };
}

/** An all-day event stands on its date wherever the user is. No event reaches into the day at whose first moment it ends. */
function ofFeed({ start, end, feedId, location, title, ...facts }: ShownEvent): Entry {
  const { allDay } = facts;
  const dateKey = allDay ? start.slice(0, 10) : _actDateKeyLocal(Date.parse(start));
  const lastKey = end && _actDateKeyLocal(allDay ? daysAfter(noonOf(end.slice(0, 10)), -1) : Date.parse(end) - 1);
  return {
    ...facts,
    _i: 0,
    kind: 'feed',
    source: feedId,
    dateKey,
    endKey: lastKey > dateKey ? lastKey : '',
    startMs: Date.parse(allDay ? `${dateKey}T00:00` : start),
    endMs: Date.parse(end) || undefined,
    title: title || '(no title)',
    done: false,
    sub: location,
  };
}

export function _actBuildEvents(activities: readonly ShownActivity[], feedEvents: readonly ShownEvent[]): Entry[] {
  // A saved event may have become a meeting of the user's.
  const met = new Set(activities.map(({ eventId }) => eventId));
  const others = feedEvents.filter(({ of }) => !of || !met.has(of.id));
  const entries = [...activities.map(ofActivity).filter(({ dateKey }) => dateKey), ...others.map(ofFeed)];
  return on._zvCalMerge(entries).map((entry, _i) => Object.assign(entry, { _i }));
}

/** By which copies of one meeting are known. */
const copyNames = ({ title, uid, startMs, endMs }: Entry): string[] => [
  `${title.trim().toLowerCase()}|${startMs}|${endMs}`,
  ...(uid ? [`${uid}|${startMs}`] : []),
];

/** What stands in several calendars shows once, as the first of them has it. */
function withoutCopies(entries: readonly Entry[]): Entry[] {
  const firstIn = new Map<string, string>();
  return entries.filter((entry) => {
    const { kind, source } = entry;
    const names = copyNames(entry);
    if (kind === 'feed' && names.some((name) => (firstIn.get(name) ?? source) !== source)) return false;
    for (const name of names) if (!firstIn.has(name)) firstIn.set(name, source);
    return true;
  });
}

export function _actVisible(): Entry[] {
  const { events, hidden, openOnly } = _actState;
  return withoutCopies(events.filter(({ source }) => !hidden.has(source))).filter(({ done }) => !(openOnly && done));
}

function onItsDays(entry: Entry): DayEntry[] {
  if (!entry.endKey) return [entry];
  const { allDay, endMs = 0 } = entry;
  const keys = _actDaySpan(entry.dateKey, entry.endKey);
  return keys.map((dateKey, at) => ({
    ...entry,
    dateKey,
    _spanIdx: at + 1,
    _spanLen: keys.length,
    allDay: allDay || at > 0,
    _until: !allDay && at > 0 && _actDateKeyLocal(endMs - 1) === dateKey ? endMs : undefined,
  }));
}

/** What shows on each day: that without a time first, then by its start. What runs over several days comes first on its first, which alone names it. */
export function _actBucket(): Map<string, DayEntry[]> {
  const all = _actVisible().flatMap(onItsDays);
  all.sort((a, b) => Number(b.allDay) - Number(a.allDay) || a.startMs - b.startMs || (b._spanLen ?? 1) - (a._spanLen ?? 1));
  return Map.groupBy(all, ({ dateKey }) => dateKey);
}
