import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'home', call: ['goPanel', 'summary'] },
  { name: 'chat-lookup', call: ['_dashQuick', 'find Marsvik'] },
  { name: 'chat-window', address: '/?zvwin=chat&dock=1' },
];
