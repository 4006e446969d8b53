import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'zone-builder', call: ['_roomOpen', 'company-5', 'company'] }];
