import type { Shot } from '#core/page/shot.ts';

const pack = 'real_estate';

export const shots: Shot[] = [
  { name: 'market', pack, call: ['goPanel', 'market'] },
  { name: 'postcards', pack, call: ['_mlrOpen'] },
  { name: 'property', pack, record: ['property', '18 Juniper Lane'] },
  { name: 'county-rolls', pack, call: ['_reCtyOpen'] },
];
