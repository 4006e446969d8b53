/** What a note tells of: a real conversation, or an attempt that did not connect. */
export interface ActivityClass {
  kind: 'connect' | 'outreach';
  activityType: 'call' | 'demo' | 'onsite' | 'online_meeting';
  subject: string;
}

const connect = (activityType: ActivityClass['activityType'], subject: string): ActivityClass => ({
  kind: 'connect',
  activityType,
  subject,
});

/** The first that fits counts, so the words of an attempt beat those of a conversation. */
const wordings: [RegExp, ActivityClass][] = [
  [
    /no answer|didn'?t (pick up|answer)|left (a )?(voicemail|vm|message)| (voicemail|vm) |no response|couldn'?t reach|unreachable|went to voicemail/,
    { kind: 'outreach', activityType: 'call', subject: 'Outreach attempt (no answer)' },
  ],
  [/ demo (held|with|done|completed|went|was)|(held|gave) a demo| demoed /, connect('demo', 'Demo')],
  [/ (on[- ]?site|site visit) /, connect('onsite', 'Onsite meeting')],
  [
    / meeting (held|with|was|went|on)|met w(ith| )| had a meeting|(good|great|productive) meeting|conversation (with|was|went)|had a conversation/,
    connect('online_meeting', 'Meeting'),
  ],
  [
    / call (with|went|was|on)|call held|had a call|(spoke|talked) (with|to)|(got|jumped|hopped) on a call|phone call/,
    connect('call', 'Call'),
  ],
];

export function _classifyNoteActivity(text: string): ActivityClass | null {
  const prepared = ` ${text
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[.,;!?\n]/g, ' ')} `;
  return wordings.find(([words]) => words.test(prepared))?.[1] ?? null;
}
