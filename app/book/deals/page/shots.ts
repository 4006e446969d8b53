import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'pipeline', call: ['goPanel', 'pipeline'] },
  { name: 'won-products', call: ['_productLinkModal', { companyId: 'company-1', companyName: 'Marsvik Seafood' }] },
];
