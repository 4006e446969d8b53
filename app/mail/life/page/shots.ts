import type { Shot } from '#core/page/shot.ts';

/** The pages of places and bills stand on the personal side alone; this one is on both. */
export const shots: Shot[] = [{ name: 'people', call: ['goPanel', 'people'] }];
