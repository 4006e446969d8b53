import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'mapper', call: ['goPanel', 'geomap'] }];
