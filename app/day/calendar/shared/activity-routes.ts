import { route, type Route } from '#core/shared/route.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';

interface Done {
  ok: true;
}
/** Whose activities: all there are without a key. */
export interface ActivityQuery {
  companyId?: string;
  /** `1` adds those of the account's people and deals. */
  rollup?: string;
  name?: string;
  contactId?: string;
  oppId?: string;
  /** Any record, by its id. */
  entityId?: string;
  /** With `to`: those on the calendar from this day to that one, whosever they are. */
  from?: string;
  to?: string;
  /** With days: only the tasks of its side. Meetings are on both, for their hours are taken. */
  mode?: string;
  /** `1` gives the tasks that the user still has to do. */
  open?: string;
}
/** With the names of the person and the account that it is for, and who does it in the user's place; only the lists that span records have them. */
export interface ShownActivity extends Activity {
  _contactName?: string;
  _companyName?: string;
  /** The account that bears this name: its person's, where the activity names none. */
  _companyId?: string;
  _doneBy?: string;
}
/** Whose activities a record's page shows; an account's are also those of its people and deals. */
export function activitiesFor(type: string, id: string): ActivityQuery {
  if (isAccount(type)) return { companyId: id, rollup: '1' };
  return type === 'contact' ? { contactId: id } : { entityId: id };
}
/** The fields by which a new activity stands on a record, and on that record's account. */
export function placeOn(entityType: string, { id, companyId }: { id: string; companyId?: unknown }): Partial<Activity> {
  const account = isAccount(entityType) ? id : String(companyId ?? '');
  const own = entityType === 'contact' ? { contactId: id } : entityType === 'opportunity' ? { opportunityId: id } : {};
  return { entityType, entityId: id, ...own, ...(account && { companyId: account }) };
}
export const activityList: Route<ActivityQuery, Done & { activities: ShownActivity[] }> = route('GET', '/api/activities');

export interface Stored extends Done {
  activity: Activity;
  /** It was added to this meeting of today, which was on the books already; no other was made. */
  foldedInto?: unknown;
  /** The colleague whom it was given to and whom it doesn't reach, as they don't have its account. */
  missedBy?: string;
}
// One address takes these; `action` tells them apart.
export const createActivity: Route<{ action: 'create'; activity: Partial<Activity> }, Stored> = route('POST', '/api/activities');
/**
 * Changes only the fields sent; an empty text clears one. `before` holds what the notes said when somebody began to change
 * them: where they say something else by now, they are not replaced.
 */
export const updateActivity: Route<
  { action: 'update'; activityId: string; updates: Partial<Activity>; before?: { notes?: string } | undefined },
  Stored
> = route('POST', '/api/activities');
export const settleActivity: Route<{ action: 'complete' | 'reopen' | 'delete'; activityId: string }, Done & { activity?: Activity }> =
  route('POST', '/api/activities');

export interface BusyEvent {
  start: string;
  end: string;
  summary: string;
  free?: boolean;
  allDay?: boolean;
}
export interface BusyTimes extends Done {
  configured: boolean;
  events: BusyEvent[];
  /** One for each calendar that could not be read. */
  errors: string[];
  /** How many series repeat in a way that is not followed. */
  skippedRecurrences: number;
}
/** What the user's own calendars hold between two days; `configured` is false without any. */
export const busyTimes: Route<{ from: string; to: string }, BusyTimes> = route('GET', '/api/calendar/busy');
