import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'summary-pages', call: ['goPanel', 'summary-pages'] }];
