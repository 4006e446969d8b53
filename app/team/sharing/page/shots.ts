import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'shared-accounts', call: ['_saBackToList'] },
  { name: 'shared-account', call: ['_saOpenRoom', 'room_sample_in'] },
  { name: 'shared-activities', call: ['goPanel', 'shared'] },
  { name: 'share-account', call: ['openShareAccountModal'] },
  { name: 'share-record', call: ['openShareModal', 'company', 'company-1', 'Marsvik Seafood'] },
];
