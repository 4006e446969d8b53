import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'analysis', call: ['goPanel', 'analysis'] },
  { name: 'reports', call: ['goPanel', 'reports'] },
];
