import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'start-day', call: ['_zvsAsk', 'what’s my day look like'] },
  { name: 'start-list', call: ['_zvsAsk', 'open deals over 50k'] },
  { name: 'start-tasks', call: ['_zvsTasksChat'] },
  { name: 'start-listings', pack: 'real_estate', call: ['_zvsAsk', 'listings'] },
];
