import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'website-audits', call: ['goPanel', 'lighthouse'] }];
