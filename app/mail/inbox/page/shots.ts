import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'inbox', call: ['_inboxShowBucket', 'company-1'] },
  { name: 'inbox-flat', call: ['_inboxShowView', 'inbox'] },
  { name: 'inbox-message', call: ['_inboxShowMessage', 'mail-told-1-5'] },
  { name: 'inbox-people', call: ['_inboxShowView', 'people'] },
  { name: 'inbox-to-file', call: ['_zvInbAAcct', '__unmatched__'] },
  { name: 'inbox-replies', call: ['_zvRepliesOpen'] },
  { name: 'calendar-settings', call: ['_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'calendar' }] },
];
