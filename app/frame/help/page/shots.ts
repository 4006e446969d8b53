import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'support', call: ['goPanel', 'support'] },
  { name: 'whats-new', address: '/?whatsnew=1' },
];
