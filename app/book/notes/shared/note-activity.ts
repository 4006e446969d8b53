import { rawLines } from '#core/shared/raw-lines.ts';
import { spelledOut } from './sentence-end.ts';

/** What a note tells of: a real conversation, or an attempt that did not connect. */
export interface ActivityClass {
  kind: 'connect' | 'outreach';
  /** Told by words, `call`, `demo`, `onsite` or `online_meeting`. */
  activityType: string;
  subject: string;
}

const connect = (activityType: ActivityClass['activityType'], subject: string): ActivityClass => ({
  kind: 'connect',
  activityType,
  subject,
});

const told: [wordings: string, ActivityClass][] = [
  [
    `no (?:answer|response)|(?:didn'?t|did not) (?:pick up|answer)|left (?:(?:him|her|them) )?(?:a )?(?:voicemail|vm|message)|(?:voicemail|l?vm) |
    (?:couldn'?t|could not) reach|unreachable|
    went to voicemail`,
    { kind: 'outreach', activityType: 'call', subject: 'Outreach attempt (no answer)' },
  ],
  ['demo (?:held|with|done|completed|went|was)|(?:held|gave) a demo|demoed ', connect('demo', 'Demo')],
  ['(?:on[- ]?site|site visit) ', connect('onsite', 'Onsite meeting')],
  [
    rawLines`
      meeting (?:held|with|was|went|on)|met w(?:ith| )|had a (?:meeting|conversation)|(?:good|great|productive) meeting|
      conversation (?:with|was|went)
    `,
    connect('online_meeting', 'Meeting'),
  ],
  [
    'call (?:held|with|went|was|on)|had a call|(?:spoke|talked) (?:with|to)|(?:got|jumped|hopped) on a call|phone call',
    connect('call', 'Call'),
  ],
];
/** The first that fits counts, so the words of an attempt beat those of a conversation. Each begins a word. */
const wordings = told.map(([words, told]) => ({ words: new RegExp(` (?:${words.replace(/\n\s*/g, '')})`), told }));

export function _classifyNoteActivity(text: string): ActivityClass | null {
  const prepared = ` ${spelledOut(text)
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[.,;!?\s]/g, ' ')} `;
  return wordings.find(({ words }) => words.test(prepared))?.told ?? null;
}
