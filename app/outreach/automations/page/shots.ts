import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'automations', call: ['_zvOpenAutomations'] },
  { name: 'ai-drafts', call: ['goPanel', 'auto-drafts'] },
];
