import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'chat', call: ['goPanel', 'chat'] },
  { name: 'sales-rooms', call: ['goPanel', 'warroom'] },
];
