import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'shared-accounts', call: ['_saBackToList'] },
  { name: 'shared-account', call: ['_saOpenRoom', 'room_sample_in'] },
  { name: 'shared-account-ask', call: ['_roomChatOpen', 'room_sample_in'] },
  { name: 'shared-account-edit', call: ['_roomEditAccount', 'room_sample_in'] },
  { name: 'shared-account-portal', call: ['_portalPreview', 'room_sample_in'] },
  { name: 'shared-activities', call: ['goPanel', 'shared'] },
  { name: 'share-account', call: ['openShareAccountModal'] },
  { name: 'share-record', call: ['openShareModal', 'company', 'company-1', 'Marsvik Seafood'] },
];
