import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'home-values', pack: 'real_estate', call: ['goPanel', 'market'], press: 'Home values' }];
