import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'quote', call: ['_ppOpen', 'deal-1'] },
  { name: 'product', call: ['_openEntityPage', 'product', 'product-1'] },
];
