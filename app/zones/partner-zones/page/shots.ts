import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'partner-zones', call: ['_zvPartnerZonePick'] }];
