import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'menus', call: ['goPanel', 'menus'] },
  { name: 'find', call: ['_zvExternalSearch', 'marsvik'] },
];
