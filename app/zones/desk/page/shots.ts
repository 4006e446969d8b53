import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'zones-home', call: ['goPanel', 'shared-accounts'] },
  { name: 'zones-list', call: ['_saRiFocus', 'Room-sample-1', ''] },
  { name: 'zone-usage', call: ['_roomUsageOpen', 'Room-sample-1'] },
  { name: 'zone-share', call: ['_roomShare', 'Room-sample-1'] },
  { name: 'zones-digest', call: ['_saDigestOpen'] },
];
