import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'start-day', call: ['_zvsAsk', 'what’s my day look like'] },
  { name: 'start-list', call: ['_zvsAsk', 'open deals over 50k'] },
  { name: 'start-tasks', call: ['_zvsTasksChat'] },
  { name: 'start-listings', pack: 'real_estate', call: ['_zvsAsk', 'listings'] },
  { name: 'start-update', call: ['_zvsAsk', 'update Marsvik Seafood phone'] },
  { name: 'start-zone', call: ['_zvsAsk', 'create a prospect zone for Marsvik'] },
  { name: 'start-event', call: ['_zvsAsk', 'create an event'] },
];
