import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'work-zone', call: ['_wzOpen', 'Work-sample'] },
  { name: 'work-zone-walk', call: ['_wzWizard'] },
  { name: 'work-zone-share', call: ['_tzOpen', 'company-5'] },
];
