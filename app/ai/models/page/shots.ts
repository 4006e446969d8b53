import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'settings-ai', call: ['_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'ai' }] }];
