import type { Shot } from '#core/page/shot.ts';

const message = {
  id: 'local-1',
  dir: 'in',
  from: 'Dana Castell <dana@marsvikseafood.example>',
  to: 'elin@quill.example',
  subject: 'Truck and dock sensors',
  at: '2026-10-22T09:42:00Z',
  body: 'Can the truck sensors arrive before the 9th? The Ilwaco run starts that Monday.',
} as const;
const body = 'Hi Dana,\n\nYes. Both leave our warehouse on Tuesday and reach you the next morning.';

export const shots: Shot[] = [
  { name: 'composer', call: ['_mailCompose', { mode: 'reply', title: message.subject, msgs: [message], body }] },
  { name: 'composer-window', address: '/?zvwin=inbox&zvrole=composer&zvcompose=1' },
  { name: 'saved-lists', call: ['goPanel', 'lists'] },
];
