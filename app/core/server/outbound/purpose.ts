import type { EgressEntry } from '#core/shared/outbound.ts';

export type Told = Pick<EgressEntry, 'why' | 'cat'>;
export interface Call {
  url: URL;
  method: string;
  bytes: number;
  /** A sentence, or a key of the table below. */
  purpose: string;
  /** The host of the user's own AI server. */
  privateHost: string;
}

/** Purposes that several features share, where the host alone says nothing. */
export const _EGRESS_TAGS: Record<string, Told> = {
  website: { why: 'Reading a company’s own website', cat: 'research' },
  feed: { why: 'Reading a news feed', cat: 'research' },
  picture: { why: 'Fetching a logo or a picture', cat: 'research' },
  aiproxy: { why: 'AI — via the zovira proxy', cat: 'ai' },
  calendar: { why: 'Reading a calendar you subscribed to', cat: 'integration' },
};

const under =
  (domain: string) =>
  ({ url }: Call): boolean =>
    url.hostname === domain || url.hostname.endsWith(`.${domain}`);
const named =
  (part: string) =>
  ({ url }: Call): boolean =>
    url.hostname.includes(part);

/** The first row that fits tells what a call was for. */
const rows: [fits: (call: Call) => boolean, why: string, cat: EgressEntry['cat']][] = [
  [({ url, privateHost }) => url.hostname === privateHost, 'AI — your own server', 'private'],
  [under('api.openai.com'), 'AI — OpenAI', 'ai'],
  [under('api.anthropic.com'), 'AI — Anthropic', 'ai'],
  [(call) => under('googleapis.com')(call) && /generat|embed/.test(call.url.href), 'AI — Google', 'ai'],
  [named('aiproxy'), 'AI — via the zovira proxy', 'ai'],
  [named('transport'), 'Sharing an account you chose to share', 'share'],
  [(call) => under('firebaseio.com')(call) || under('firebasedatabase.app')(call), 'Sharing / sync', 'share'],
  [named('sendsystememail'), 'System email (invites, receipts)', 'email'],
  [under('graph.microsoft.com'), 'Outlook sync (your own mailbox)', 'mail'],
  [under('googleapis.com'), 'Google (PageSpeed / Gmail)', 'mail'],
  [under('api.hubapi.com'), 'HubSpot (you connected it)', 'integration'],
  [
    ({ url, method, bytes }) => method === 'GET' && !bytes && (!url.search || url.href.length < 120),
    'Reading a public web page (nothing sent)',
    'research',
  ],
  [() => true, 'Other', 'other'],
];

export function _egressPurpose(call: Call): Told {
  const tag = Object.hasOwn(_EGRESS_TAGS, call.purpose) && _EGRESS_TAGS[call.purpose];
  if (tag) return tag;
  const [, why, cat] = rows.find(([fits]) => fits(call))!;
  return { why: call.purpose || why, cat };
}
