import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'home', call: ['goPanel', 'summary'] },
  { name: 'chat', address: '/?zvwin=chat&dock=1' },
];
