import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'company', call: ['_openEntityPage', 'company', 'company-1'] },
  { name: 'contact', call: ['_openEntityPage', 'contact', 'contact-1'] },
  { name: 'deal', call: ['_openEntityPage', 'opportunity', 'deal-1'] },
  { name: 'lead', call: ['_openEntityPage', 'lead', 'lead-1'] },
];
