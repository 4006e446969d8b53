import type { Shot } from '#core/page/shot.ts';

const pack = 'real_estate';

export const shots: Shot[] = [{ name: 'showing-day-new', pack, call: ['_sdfOpen', { who: 'Whitfield' }] }];
