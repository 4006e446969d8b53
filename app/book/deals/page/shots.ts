import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'pipeline', call: ['goPanel', 'pipeline'] },
  { name: 'new-company', call: ['openNewCompanyModal'] },
  { name: 'new-contact', call: ['openNewContactModal', 'Mar'] },
  { name: 'new-deal', call: ['openNewOpportunityModal'] },
  { name: 'won-products', call: ['_productLinkModal', { companyId: 'company-1', companyName: 'Marsvik Seafood' }] },
];
