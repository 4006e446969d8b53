import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'walk-mail', call: ['_zvsWizOpen', 'connect_mail'] },
  { name: 'walk-targets', call: ['_zvsWizOpen', 'targets'] },
  { name: 'walk-automations', call: ['_zvOpenAutoWizard', { path: 'setup' }] },
  { name: 'walk-build-rule', call: ['_zvOpenAutoWizard', { path: 'custom' }] },
  { name: 'walk-rules', call: ['_zvsWizOpen', 'rules'] },
  { name: 'walk-after-event', call: ['_zvsWizOpen', 'after_event', { eventId: 'event-past' }] },
  { name: 'walk-close-week', call: ['_zvsWizOpen', 'close_week'] },
  { name: 'walk-meeting-prep', call: ['_zvsWizOpen', 'meeting_prep'] },
  { name: 'walk-after-meeting', call: ['_zvsWizOpen', 'after_meeting'] },
  { name: 'walk-find-execs', call: ['_zvsWizOpen', 'find_execs'] },
  { name: 'walk-make-list', call: ['_zvsWizOpen', 'make_list'] },
  { name: 'walk-target-list', call: ['_zvsWizOpen', 'target_list'] },
  { name: 'walk-competitors', call: ['_zvsWizOpen', 'competitors'] },
  { name: 'walk-first-run', call: ['_zvSetupOpen', true] },
];
