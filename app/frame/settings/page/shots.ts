import type { Shot } from '#core/page/shot.ts';

const tabs = ['me', 'look', 'security', 'backup', 'system'];

export const shots: Shot[] = tabs.map((tab) => ({ name: `settings-${tab}`, call: ['_handleCmdNavigation', { page: 'config', tab }] }));
