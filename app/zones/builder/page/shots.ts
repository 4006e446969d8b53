import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'zone-launch', call: ['_zvZoneLaunch', 'company-5'] },
  { name: 'zone-builder', call: ['_roomOpen', 'company-5', 'company'] },
  { name: 'add-data', call: ['openAddData', 'company', 'company-5', 'Fennimore Dairy'] },
];
