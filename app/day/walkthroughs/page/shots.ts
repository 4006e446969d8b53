import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'walk-mail', call: ['_zvsWizOpen', 'connect_mail'] },
  { name: 'walk-targets', call: ['_zvsWizOpen', 'targets'] },
  { name: 'walk-first-run', call: ['_zvSetupOpen', true] },
];
