import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'net-zone', address: `/?nzopen=${'c'.repeat(32)}` }];
