import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'deep-dive', call: ['goPanel', 'deepdive'] }];
