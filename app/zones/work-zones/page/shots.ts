import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'work-zone', call: ['_wzOpen', 'Work-sample'] },
  { name: 'work-zone-walk', call: ['_wzWizard'] },
  { name: 'work-zone-share', call: ['_tzOpen', 'company-5'] },
  { name: 'work-zone-targets', call: ['_wzOpen', 'Work-sample'], press: 'Look through' },
  { name: 'work-zone-files', call: ['_wzOpen', 'Work-sample'], press: 'Files it answers from' },
  { name: 'account-zones', call: ['_openEntityPage', 'company', 'company-2'], press: 'Zones' },
];
