import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export type LinkTo = string | { url?: string; nav?: string; panel?: string; query?: string };

/** A line of a chart, a table or a list; with `type` and `id` it stands for a record. */
export interface CardRow {
  label?: unknown;
  value?: unknown;
  [column: string]: unknown;
}

export interface CardData {
  text?: string;
  quotes?: string | string[];
  quote?: string;
  content?: string;
  author?: string;
  url?: string;
  action_url?: string;
  action?: string;
  nav?: string;
  link?: LinkTo;
  cardWidth?: number;
  value?: number | string;
  /** The figures are amounts. */
  money?: boolean;
  rows?: CardRow[];
  columns?: string[];
  /** The room whose conversation a chat card shows. */
  roomId?: string | undefined;
  roomTitle?: string | undefined;
  roomKind?: string | undefined;
}

export const cardTypes = [
  'note',
  'stat',
  'bar',
  'line',
  'table',
  'list',
  'quote',
  'weather',
  'feed',
  'action',
  'shared_updates',
  'room_chat',
] as const;
export type CardType = (typeof cardTypes)[number];

export interface HomeCard {
  id: string;
  title?: string;
  cardType: CardType | (string & {});
  /** 1 is narrow, 2 normal, 3 wide. */
  span?: number;
  /** Of a metric card: what the metric's query answered last. */
  data?: CardData;
  createdAt?: string;
  zone?: string;
  /** Its place within the zone; cards without one follow. */
  cardSlot?: number;
  metric?: string;
  period?: string;
  link?: LinkTo;
}

/** The one record that holds the pinned cards, in their order. */
export interface CardList extends BaseRecord {
  cards: HomeCard[];
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    home_cards: CardList;
  }
}
declare module '#ai/tools/shared/tool.ts' {
  interface AiActions {
    /** A card that stands under the answer until the user pins it. */
    card: { type: 'home_card'; card: HomeCard };
  }
}

const path = '/api/dashboard/cards';
export const pinnedCards: Route<object, { ok: true; cards: HomeCard[] }> = route('GET', path);
export const pinCard: Route<HomeCard, { ok: true }> = route('POST', path);
export const replaceCards: Route<{ cards: HomeCard[] }, { ok: true }> = route('PUT', path);
export const removeCards: Route<object, { ok: true }> = route('DELETE', path);
/** Sets the `data` of the cards named by id and nothing else, so that a refresh loses nobody's change. */
export const setCardData: Route<{ data: { [id: string]: CardData } }, { ok: true }> = route('POST', '/api/dashboard/card-data');

/** What the server can count, with the card that shows it best. */
export const metrics = {
  contacts_count: { label: 'Contacts', cardType: 'stat' },
  companies_count: { label: 'Companies', cardType: 'stat' },
  opportunities_open: { label: 'Open deals', cardType: 'stat' },
  opportunities_value: { label: 'Open pipeline', cardType: 'stat' },
  opportunities_by_stage: { label: 'Open deals by stage', cardType: 'bar' },
  contacts_by_state: { label: 'Contacts by state', cardType: 'table' },
  contacts_newest: { label: 'Newest contacts', cardType: 'list' },
  companies_newest: { label: 'Newest companies', cardType: 'list' },
  emails_sent: { label: 'Emails sent', cardType: 'stat' },
  emails_by_month: { label: 'Emails sent by month', cardType: 'line' },
  scheduled_pending: { label: 'Scheduled emails', cardType: 'stat' },
  sequence_enrolled: { label: 'People in sequences', cardType: 'stat' },
} as const;
export type Metric = keyof typeof metrics;

export function isMetric(name: string): name is Metric {
  return Object.hasOwn(metrics, name);
}

/** `week`, `month` and `year` are the last 7, 30 and 365 days. */
export const periods = ['all', 'today', 'week', 'month', 'year'] as const;
export const queryMetric: Route<{ metric: string; period?: string | undefined }, { ok: true; data: CardData }> = route(
  'GET',
  '/api/dashboard/query',
);

type Values = { value?: string }[];
export interface Weather {
  current_condition?: { temp_F?: string; temp_C?: string; weatherDesc?: Values }[];
  nearest_area?: { areaName?: Values; country?: Values }[];
}
export const currentWeather: Route<object, { ok: true; weather: Weather }> = route('GET', '/api/dashboard/weather');

export interface FeedItem {
  title: string;
  /** A web address, or empty. */
  url: string;
  /** ISO, or empty. */
  at: string;
}
export const feedItems: Route<{ url: string }, { ok: true; items: FeedItem[] }> = route('GET', '/api/dashboard/feed');
