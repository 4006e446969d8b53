import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'sequences', call: ['goPanel', 'sequences'] },
  { name: 'sequence-editor', call: ['editSequence', 'sequence-1'] },
  { name: 'scheduled', call: ['goPanel', 'scheduled'] },
  { name: 'follow-ups', call: ['goPanel', 'followups'] },
  { name: 'template-test', call: ['goPanel', 'test'] },
];
