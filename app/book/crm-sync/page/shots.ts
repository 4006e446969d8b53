import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'sync-wizard', call: ['_zvSyncWizard'] }];
