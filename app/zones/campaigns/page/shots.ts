import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'zone-series', call: ['_zvZoneCampOpen', 'Room-sample-1'] },
  { name: 'zone-series-setup', call: ['_zvZoneCampOpen', 'Room-sample-2'] },
];
