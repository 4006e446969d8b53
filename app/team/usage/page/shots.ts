import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'usage-report', call: ['switchConfigTab', 'data'] }];
