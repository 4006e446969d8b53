import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'waiting', call: ['_qvlTab', 'waiting'] },
  { name: 'work-done', call: ['_qvlTab', 'done'] },
  { name: 'agent-settings', call: ['_qvlTab', 'settings'] },
];
