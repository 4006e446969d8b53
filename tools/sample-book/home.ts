import { tableName } from '#core/shared/records.ts';
import type { HomeCard } from '#day/home/shared/cards.ts';
import { slotsId, type SlotMap } from '#insight/dashboards/shared/slots.ts';
import type { Entry } from './book.ts';

const zone = 'dashboard-right';
const cards: HomeCard[] = [
  { id: 'card-1', zone, title: 'Open pipeline', cardType: 'stat', metric: 'opportunities_value' },
  { id: 'card-2', zone, title: 'Open deals by stage', cardType: 'bar', metric: 'opportunities_by_stage' },
  {
    id: 'card-3',
    zone,
    title: 'This week',
    cardType: 'note',
    data: { text: 'Send the fair’s follow-ups.\nAsk finance about freight terms.' },
  },
];

/** What the user pinned to the dashboard. The figures are counted when it opens. */
export const homeCards: Entry = { table: tableName('home_cards'), record: { id: 'home-cards', cards } };

const slots: SlotMap = {
  4: { type: 'inbox_unread' },
  5: { type: 'forecast' },
  8: { type: 'brief' },
  9: { type: 'stat_tile', query: 'emails_sent_week', label: 'Emails sent this week' },
};

/** The widgets in the fixed places of the dashboard. */
export const homeSlots: Entry = { table: 'entity_def', record: { id: slotsId, slots } };
