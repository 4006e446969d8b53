import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'zone-defaults', call: ['_zvZdShow'] }];
