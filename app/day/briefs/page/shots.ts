import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'brief', call: ['goPanel', 'brief'] },
  { name: 'triage', call: ['goPanel', 'triage'] },
  { name: 'wrap', call: ['goPanel', 'wrap'] },
];
