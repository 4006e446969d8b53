import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'engagement', call: ['goPanel', 'engagement'] },
  { name: 'engagement-returns', call: ['_zvEngageReturns'] },
  { name: 'engagement-baseline', call: ['_zvEngBaseline'] },
];
