import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'start-day', call: ['_zvsAsk', 'what’s my day look like'] }];
