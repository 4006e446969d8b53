import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'calls', call: ['goPanel', 'calls'] },
  { name: 'call-transcript', call: ['_txOpen', 'Call-sample-1'] },
  { name: 'meeting-fix', call: ['_zvMeetingFix', 'activity-1', '2026-03-04T10:00:00', 'Walk through the packing hall'] },
];
