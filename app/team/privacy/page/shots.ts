import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'privacy', call: ['goPanel', 'privacy'] },
  { name: 'privacy-person', call: ['_zvPrivacyOpen', 'contact', 'contact-1', ''] },
];
