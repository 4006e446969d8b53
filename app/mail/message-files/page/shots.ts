import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'message-file-templates', call: ['goPanel', 'templates'] }];
