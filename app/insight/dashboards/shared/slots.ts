import { route, type Route } from '#core/shared/route.ts';

/** The one record that holds the widgets of the home page. */
export const slotsId = 'dashboard_slots_v1';
export const slotCount = 12;

/** A small thing in one of the fixed places of the home page; each kind has fields of its own. */
export interface SlotWidget {
  type: string;
  label?: string | null;
  /** The page that a press opens. */
  clickPanel?: string | null;
  icon?: string | null;
  fontSize?: string | null;
  fontWeight?: string | null;
  fontFamily?: string | null;
  textAlign?: string | null;
  verticalAlign?: string | null;
  textColor?: string | null;
  bgColor?: string | null;
  [own: string]: unknown;
}
/** By the number of the slot, `0` to `11`. */
export type SlotMap = { [index: string]: SlotWidget | null | false };

/** Where each slot lies, in the words that the chat uses. */
export const slotPlaces: readonly string[] = [
  'left col top',
  'left col 2nd',
  'left col 3rd',
  'left col bottom',
  'right col top',
  'right col 2nd',
  'right col 3rd',
  'right col bottom',
  'top left',
  'top right',
  'bottom left',
  'bottom right',
];

const path = '/api/dashboard/slots';
/** `absent` names the kinds that this install has no source for. */
export const readSlots: Route<object, { ok: true; slots: SlotMap; absent: string[] }> = route('GET', path);
/** Sets the slots that are named and no others; null empties one. */
export const setSlots: Route<{ slots: SlotMap }, { ok: true; slots: SlotMap }> = route('POST', path);

/** What a tile can count. */
export const slotStats = {
  companies_total: 'Companies',
  companies_new_week: 'New companies this week',
  contacts_total: 'Contacts',
  contacts_new_week: 'New contacts this week',
  leads_total: 'Leads',
  leads_new_week: 'New leads this week',
  opps_open: 'Open deals',
  pipeline_value: 'Open pipeline',
  emails_sent_today: 'Emails sent today',
  emails_sent_week: 'Emails sent this week',
  scheduled_pending: 'Scheduled emails',
  reply_rate: 'Reply rate',
  drafts_ready: 'Drafts ready',
  sequences_people: 'People in sequences',
  tasks_due: 'Tasks due',
  notes_week: 'Notes this week',
  calls_week: 'Calls this week',
} as const;
export type SlotStat = keyof typeof slotStats;
export const slotData: Route<{ q: string }, { ok: true; value: number | string }> = route('GET', '/api/slot-data');

export const slotFeed: Route<{ url: string; max?: number | undefined }, { ok: true; items: { title: string; link: string }[] }> = route(
  'GET',
  '/api/slot/feed',
);
/** A value out of the JSON at an address; `at` holds the names on the way to it, joined by dots. */
export const slotValue: Route<{ url: string; at?: string | undefined }, { ok: true; text: string }> = route('GET', '/api/slot/value');
/** The pasted HTML of a slot, as a page that can reach nothing of the app. */
export const slotHtml: Route<{ slot: number }, Blob> = route('GET', '/api/slot/html');

export interface ReceivedMail {
  id: string;
  from: string;
  subject: string;
  /** ISO. */
  at: string;
}
export const latestMail: Route<{ max?: number | undefined }, { ok: true; mails: ReceivedMail[] }> = route('GET', '/api/slot/latest-mail');
/** Where mail waits to be read, the most first. */
export const unreadMail: Route<object, { ok: true; total: number; buckets: { name: string; unread: number }[] }> = route(
  'GET',
  '/api/slot/unread',
);
/** What the open deals are worth, each by the chance that its stage gives it. */
export const dealForecast: Route<object, { ok: true; value: number; open: number }> = route('GET', '/api/slot/forecast');

// The next three are answered by the features whose figures they are.

export interface RateRow {
  rate?: number;
  prev?: number;
  apr?: number;
  aprPrev?: number;
}
/** The national averages of mortgage rates, in percent. */
export interface MortgageRates {
  /** `YYYY-MM-DD`. */
  asOf: string;
  thirty?: RateRow;
  fifteen?: RateRow;
  arm5?: RateRow;
  arm7?: RateRow;
  /** The day of the latest table of APRs, where it is not yet of this week. */
  aprPending?: string;
}
export const mortgageRates: Route<object, { ok: true; rates?: MortgageRates }> = route('GET', '/api/rates');

interface DueBills {
  count: number;
  total: number;
}
export const billsBrief: Route<
  { mode?: string | undefined },
  { ok: true; groups: { overdue: DueBills; thisWeek: DueBills }; count: number; grandTotal: number }
> = route('GET', '/api/bills/brief');
export const siteVisits: Route<object, { ok: true; today?: number; d7: number; topPages?: { k: string; n: number }[] }> = route(
  'GET',
  '/api/site/visits',
);
