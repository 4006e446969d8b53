import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'event', call: ['_openEntityPage', 'marketing_event', 'event-1'] },
  { name: 'event-recap', call: ['_openEntityPage', 'marketing_event', 'event-rated'], press: 'Recap' },
  { name: 'event-pages', call: ['switchPanel', 'event-pages'] },
  { name: 'event-wizard', call: ['_zvEventSetup'] },
];
