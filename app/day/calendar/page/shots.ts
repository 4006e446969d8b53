import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'calendar', call: ['goPanel', 'activities'] },
  { name: 'calendar-task', call: ['_actAddTask', ''] },
  { name: 'calendar-feeds', call: ['_actOpenFeeds'] },
  {
    name: 'invite',
    call: ['_zvInviteNew', { subject: 'Prices for the cold room', guests: ['elin@marsvik.example', 'jon@marsvik.example'] }],
  },
  { name: 'invite-answer', call: ['_zvRsvpOpen', 'activity-3'] },
];
