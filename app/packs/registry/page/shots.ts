import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'industry-pack', call: ['_vpOpen', 'sales'] },
  { name: 'widgets', call: ['goPanel', 'widgets'] },
];
