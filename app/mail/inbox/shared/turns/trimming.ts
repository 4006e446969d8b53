/**
 * Where a person's own words end: before the quoted chain, a gateway's banner, the letterhead under a signature, and the
 * history that the app adds to its replies, which would else be quoted again with every exchange.
 */
import { rawLines } from '#core/shared/raw-lines.ts';
import { quoteStart } from '#mail/mailbox/shared/reading/quoted-lines.ts';
import { _ebStripSignature } from '#mail/mailbox/shared/reading/without-signature.ts';
import { _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';

const ownBlocks = new RegExp(rawLines`
  Conversation history|CONVERSATION HISTORY|People on this email|PEOPLE ON THIS EMAIL|Threading provided by zovira|
  Threaded by zovira|Messages by zovira
`);
const leadingBanner = /^(?:EXTERNAL:|You don.*often get email from|\s*$)/;
/** A journey goes "From: Boston", too. */
const isMailHeader = String.raw`(?=[^\n]*@|(?:[^\n]*\n){1,4}[ \t>]*(?:Sent|Subject):)`;
const quotedChain = new RegExp(
  rawLines`
    \n(?:
      From: ${isMailHeader}|-----Original Message-----|_{32}|Sent from my iPhone\s*(?:$|\n[>_]|\nOn )|
      On(?= )(?=.*(?:[\d@]|day\b)).* wrote:\s*(?:$|\n|>)
    )
  `,
);

const before = (text: string, at: number): string => (at < 0 ? text : text.slice(0, at));

/** A message's own words; empty when it has none. */
export function _zvTopOf(text: string): string {
  const lines = text.split('\n');
  const start = lines.findIndex((line) => !leadingBanner.test(line));
  const body = start < 0 ? '' : lines.slice(start).join('\n');
  const top = before(body, body.search(quotedChain));
  return before(top, top.search(ownBlocks)).trim();
}

const historyStarts = [
  /Conversation history|CONVERSATION HISTORY|Threading provided by|Threaded by zovira|Messages by zovira/,
  new RegExp(String.raw`^[ \t>]*From:${isMailHeader}[^]{0,400}?^[ \t>]*(?:Sent|Date):\s`, 'im'),
  /^-{3,}\s*(?:Forwarded|Original) message/im,
];

/** Where quoted history begins, or -1. */
export function _zvHistoryCutIndex(text: string): number {
  const found = [quoteStart(text), ...historyStarts.map((start) => text.search(start))].filter((at) => at >= 0);
  return found.length ? Math.min(...found) : -1;
}

const banner = new RegExp(
  rawLines`
    ^[ \t]*(?:EXTERNAL:|\[EXTERNAL\]|CAUTION:)|This (?:e-?mail|message) (?:originated|came) from outside|
    Do not click links or open attachments unless
  `,
  'i',
);

/** Without the lines by which a gateway warns of mail from outside. */
export function _zvDropBanners(text: string): string {
  const lines = text.split('\n').map((line) => (banner.test(line) ? '' : line));
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const furniture = [
  /@[\w.-]+\.\w{2,}/,
  /^(?:e-?mail|phone|mobile|direct|office|fax|web|website|address|cell|tel):?$/i,
  /^\+?[\d\s().-]{7,}$/,
  /^(?=.*\d).*\b(?:(?:blvd|street|ave|avenue|suite|road)\b|ste\.|rd\.)/i,
  /^(?:download|view our|follow us|connect with|visit us|schedule a)\b/i,
  /^-{2,}$/,
];
const titles = [
  /\b(?:director|manager|president|specialist|engineer|officer|consultant|analyst|architect|founder|partner|controller|administrator)\b/i,
  /^(?:vp|svp|evp|avp|cto|ceo|cfo|coo|cio|cmo|chief|head of|global head|lead|sr|senior|jr|junior|principal|associate)\b/i,
  new RegExp(
    rawLines`
      \b(?:
        designer|developer|scientist|strategist|coordinator|executive|representative|advisor|evangelist|marketer|recruiter|counsel|
        accountant|supervisor|technologist
      )\b
    `,
    'i',
  ),
];
const isFurniture = (line: string): boolean => [...furniture, ...(line.length < 70 ? titles : [])].some((kind) => kind.test(line));

/** Whether what follows a sign-off reads as a letterhead: at least half of its lines are addresses, numbers and titles. */
export function _zvLooksLikeSigBlock(rest: string): boolean {
  const lines = rest.split('\n').flatMap((line) => line.trim() || []);
  return lines.filter(isFurniture).length >= Math.max(2, Math.ceil(lines.length / 2));
}

const longestSignature = 40;

/** Where the letterhead under a sign-off and its name begins, or -1. A wrong guess costs real words, so both must be there. */
export function _zvSigCutIndex(text: string): number {
  const lines = [...text.matchAll(/^.*\S.*$/gm)].slice(-longestSignature);
  for (const [at, { 0: line, index }] of lines.entries()) {
    const isRule = /^--\s*$/.test(line);
    const [next, second] = [lines[at + 1], lines[at + 2]];
    if (!next || !(isRule || _CAP_SIGNOFF_RE.test(line)) || !_zvLooksLikeSigBlock(text.slice(next.index))) continue;
    if (isRule) return index;
    const isName = next[0].trim().length <= 40 && !isFurniture(next[0].trim());
    return (isName && second ? second : next).index;
  }
  return -1;
}

/** Where a turn's own words end, or -1. The signature is looked for above the history, whose lines would dilute the test. */
export function _zvTurnCutIndex(text: string): number {
  const history = _zvHistoryCutIndex(text);
  const signature = _zvSigCutIndex(before(text, history));
  return signature < 0 ? history : signature;
}

/** Without the rule of dashes that stood over the history which was cut off. */
export function withoutLastRule(text: string): string {
  const lines = text.trim().split('\n');
  if (lines.length > 1 && /^[-—_]{2,}$/.test(lines.at(-1)!.trim())) lines.pop();
  return lines.join('\n').trim();
}

/** A turn's own words. */
export function _zvStripEmbeddedHistory(text: string): string {
  return withoutLastRule(_zvDropBanners(before(text, _zvTurnCutIndex(text))));
}

/** Without the sender's signature, by the rule by which mail is cut into segments; possibly empty. */
export function _zvStripSignature(text: string): string {
  return _ebStripSignature(text);
}
