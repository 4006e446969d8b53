import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'tidy', call: ['_zvTidyOpen'] },
  { name: 'tidy-rules', call: ['_zvTidyOpen', 'rules'] },
];
