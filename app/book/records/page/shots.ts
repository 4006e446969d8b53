import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'companies', call: ['goPanel', 'companies'] },
  { name: 'contacts', call: ['goPanel', 'allcontacts'] },
  { name: 'deals', call: ['goPanel', 'opportunities'] },
  { name: 'entity-types', call: ['goPanel', 'entity-types'] },
];
