import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'area', pack: 'real_estate', record: ['area', 'Cedar Bend'] }];
