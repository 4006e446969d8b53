import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'calls', call: ['goPanel', 'calls'] },
  { name: 'call-transcript', call: ['_txOpen', 'Call-sample-1'] },
];
