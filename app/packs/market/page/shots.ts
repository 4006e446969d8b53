import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'county-rolls', pack: 'real_estate', call: ['_reCtyOpen'] }];
