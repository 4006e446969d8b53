import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'website', call: ['_packPageOpen', 'website'] },
  { name: 'website-launch', call: ['_wsWizard', 'launch'] },
];
