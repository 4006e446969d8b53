import type { Shot } from '#core/page/shot.ts';

const pack = 'real_estate';

export const shots: Shot[] = [
  { name: 'showing-day-new', pack, call: ['_sdfOpen', { who: 'Whitfield' }] },
  { name: 'showing-day-record', pack, record: ['showing_day', 'Ana + Marcus — Cedar Bend'] },
  { name: 'showing-day-rated', pack, record: ['showing_day', 'Ana + Marcus — First look'] },
  { name: 'listing-rated', pack, record: ['on_market', '55 Harbor View — Listing'] },
  { name: 'listing-showings', pack, record: ['on_market', '402 River Road — Listing'] },
];
