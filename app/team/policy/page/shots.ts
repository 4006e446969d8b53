import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'organization-setup', call: ['_zvOrgSetup'] }];
