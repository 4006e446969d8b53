import { _get, _postJson, type Ask } from './api.ts';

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

/** When the user's main calendar is taken; an answer that is an error reads as never. */
export async function freeBusy(ask: Ask, token: string, fromIso: string, toIso: string): Promise<BusyBlock[]> {
  const window = { timeMin: fromIso, timeMax: toIso, items: [{ id: 'primary' }] };
  const { answer } = await _postJson<{ calendars?: { primary?: { busy?: BusyBlock[] } } }>(
    ask,
    'googleCalendarUrl',
    '/freeBusy',
    window,
    token,
  );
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
