import { _get, _postJson, throttled, type Ask, type GoogleRefusal } from './api.ts';

export interface BusyBlock {
  start: string;
  end: string;
}
export interface CalendarEvent extends BusyBlock {
  summary: string;
  allDay: boolean;
  /** The event leaves its time free. */
  free: boolean;
}

/**
 * When the user's main calendar is taken. One that the app may not see takes no time; a refusal that passes fails, or people
 * would be offered hours that are taken.
 */
export async function freeBusy(ask: Ask, token: string, fromIso: string, toIso: string): Promise<BusyBlock[]> {
  const window = { timeMin: fromIso, timeMax: toIso, items: [{ id: 'primary' }] };
  const { status, answer } = await _postJson<GoogleRefusal & { calendars?: { primary?: { busy?: BusyBlock[] } } }>(
    ask,
    'googleCalendarUrl',
    '/freeBusy',
    window,
    token,
  );
  const reason = answer.error?.message ?? `HTTP ${status}`;
  if (status === 429 || status >= 500 || (status === 403 && throttled.test(reason))) throw new Error(`${reason} (${status})`);
  return (answer.calendars?.primary?.busy ?? []).map(({ start, end }) => ({ start, end }));
}

interface Moment {
  dateTime?: string;
  date?: string;
}
interface Listed {
  status?: string;
  summary?: string;
  transparency?: string;
  start?: Moment;
  end?: Moment;
}

const momentOf = ({ dateTime, date }: Moment = {}): string => dateTime ?? (date ? `${date}T00:00:00` : '');

export async function listEvents(ask: Ask, token: string, fromIso: string, toIso: string): Promise<CalendarEvent[]> {
  const query = new URLSearchParams({ singleEvents: 'true', orderBy: 'startTime', timeMin: fromIso, timeMax: toIso, maxResults: '250' });
  const { items = [] } = await _get<{ items?: Listed[] }>(ask, 'googleCalendarUrl', `/calendars/primary/events?${query}`, token);
  return items
    .filter(({ status }) => status !== 'cancelled')
    .map(({ start, end, summary, transparency }) => ({
      start: momentOf(start),
      end: momentOf(end),
      summary: (summary || '(busy)').slice(0, 120),
      allDay: !start?.dateTime && Boolean(start?.date),
      free: transparency === 'transparent',
    }));
}
