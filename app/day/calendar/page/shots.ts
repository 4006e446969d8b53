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
  { name: 'events', call: ['_evtListOpen'] },
  {
    name: 'event-edit',
    call: ['_evtSaveOpen', { name: 'Cold Chain Fair', date: '2027-01-19', timeStart: '09:00', timeEnd: '17:00', venue: 'Hall 4, Bergen' }],
  },
  { name: 'mail-meeting', call: ['_inboxShowMessage', 'mail-meeting-1'] },
];
