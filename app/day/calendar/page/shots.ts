import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'calendar', call: ['goPanel', 'activities'] },
  { name: 'calendar-task', call: ['_actAddTask', ''] },
  { name: 'calendar-feeds', call: ['_actOpenFeeds'] },
];
