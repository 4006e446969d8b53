import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'texts', call: ['_zvTextPop', 'contact-1', 'Dana Castell'] }];
