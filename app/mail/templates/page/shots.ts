import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'templates', call: ['goPanel', 'followup-library'] },
  { name: 'template-editor', call: ['newFollowupTemplate'] },
  { name: 'engage', call: ['_openEntityEngageModal', 'email', ['dana@marsvikseafood.example']] },
  { name: 'message-files', call: ['_oneoffOpen'] },
];
