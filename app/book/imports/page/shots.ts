import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'import', call: ['goPanel', 'upload'] },
  { name: 'import-history', call: ['_importLogShow'] },
  { name: 'run', call: ['goPanel', 'run'] },
];
