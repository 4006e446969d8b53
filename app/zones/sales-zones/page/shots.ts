import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [{ name: 'sales-zone-walk', call: ['_zvZoneFor', 'manager'] }];
