import { tableName } from '#core/shared/records.ts';
import type { JobContext } from '#ai/agents/server/door.ts';
import { dayFrom } from '#ai/agents/shared/days.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import type { ShowingDay } from '../../shared/showing-day.ts';

const table = tableName('showing_day');

/** The user's showing days that are not called off, from so many days after today to so many, both included; nothing in a book without any. */
export async function showingDays({ app, rows, now }: JobContext, first: number, last: number): Promise<ShowingDay[] | undefined> {
  const all = (await rows(table, ['date', 'status', 'syncedFromInstall'])).filter((day) => !day.syncedFromInstall && !isCalledOff(day));
  const within = all.filter(({ date }) => String(date) >= dayFrom(now, first) && String(date) <= dayFrom(now, last));
  return all.length ? within.flatMap(({ id }) => app.store.get(table, id) ?? []) : undefined;
}

export const nameOfDay = ({ name, date }: ShowingDay): string => name || `Showing day ${date}`;
