import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'mail-accounts', call: ['_handleCmdNavigation', { page: 'config', tab: 'integrations' }] }];
