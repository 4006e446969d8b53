import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'organization', call: ['goPanel', 'organization'] }];
