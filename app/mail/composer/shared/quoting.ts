/** Rules for what of a message goes into a quote. */
import { _zvNameFlip, writtenName } from '#mail/inbox/shared/turns/names.ts';

/** Texts by which a quote of the app's own is known where it carries no mark. */
export const quoteMarkers: RegExp = /Conversation history|CONVERSATION HISTORY|Threading provided by|Threaded by zovira|Messages by zovira/;

/** Whether a mail went out in the app's own look: a note above bubbles, or in one. */
export function _zvOwnLookHtml(content: string): boolean {
  return /(Threaded|Messages|Threading provided) by zovira/.test(content.replace(/<[^<>]*>/g, '')) && /width="?82%/.test(content);
}

/** Whether a received mail is designed. One table alone is a signature. */
export function _zvHtmlIsRich(content: string): boolean {
  const count = (text: string): number => content.toLowerCase().split(text).length - 1;
  return count('<img') + count('<table') >= 2 || (content.length > 4000 && count('style=') >= 12);
}

/** As base64; most logos of signatures are smaller. */
const smallestPhoto = 20_000;

/** Whether a photograph or a screenshot stands in the text: the mail may be all about it. */
export function holdsPhoto(content: string): boolean {
  return content.split(/src="data:image\//i).some((rest, at) => at > 0 && rest.indexOf('"') > smallestPhoto);
}

/** Who is quoted, by their name as it is said, else by what their address tells. */
export function _zvQuoteNameOf(given = ''): string {
  const [before = '', bracketed] = given.trim().split(/[<>]/);
  const name = bracketed === undefined ? '' : _zvNameFlip(writtenName(before), bracketed);
  if (name) return name;
  const address = bracketed ?? before;
  return address.indexOf('@') > 0 ? address.slice(0, address.indexOf('@')).replace(/[._]/g, ' ') : address;
}

const closing = /^(?:(?:best|kind|warm|many) )?(?:regards|wishes|thanks|thank you|best|cheers|sincerely)\b[,.! ]*/i;

/** A text without its sign-off: a closing word, one of the names, and the few lines of a signature under it. */
export function _mailCutSignoff(text: string, names: string | readonly string[]): string {
  const firstNames = [names].flat().flatMap((name) => name.toLowerCase().match(/\p{L}+/u) ?? []);
  const lines = text.split('\n');
  const at = lines.findLastIndex((line, index) => {
    if (!closing.test(line.trim())) return false;
    const [signed = '', ...below] = [line.trim().replace(closing, ''), ...lines.slice(index + 1)].filter((one) => one.trim());
    const words = signed.toLowerCase().match(/\p{L}+/gu) ?? [];
    return words.length <= 4 && firstNames.includes(words[0] ?? '') && below.length <= 8 && !below.some((one) => /^\s*p\.?s\b/i.test(one));
  });
  return at > 0 ? lines.slice(0, at).join('\n').trim() : text;
}

const rule = '________';
const lastLines = [
  'reset dial-in pin',
  'meeting options',
  'find a local number',
  'more info',
  'video id',
  'phone conference id',
  'passcode',
];

/** A filter of links writes the address of Teams into one of its own. */
const invites = (lower: string): boolean => /teams\.microsoft\.com(?:\/|%2f)|meeting id/.test(lower);

type Stretch = [start: number, end: number];

/** The invitation that stands between two rules, in whatever language it is. */
function ruledOff(lower: string): Stretch | undefined {
  const rules = [...lower.matchAll(/_{8,}/g)].map(({ 0: { length }, index }) => [index, index + length] as const);
  for (const [at, [start, from]] of rules.entries()) {
    const [to, end] = rules[at + 1] ?? [from, from];
    const between = lower.slice(from, to);
    if (between.includes('microsoft teams') && invites(between)) return [start, end];
  }
  return undefined;
}

/** The invitation below its English heading, as far as one of its known last lines. */
function headed(lower: string): Stretch | undefined {
  const phrase = lower.indexOf('microsoft teams meeting');
  if (phrase < 0 || !invites(lower.slice(phrase, phrase + 6000))) return undefined;
  const ends = lastLines.flatMap((marker) => {
    const at = lower.indexOf(marker, phrase);
    return at >= 0 && at < phrase + 6000 ? [at + marker.length] : [];
  });
  if (!ends.length) return undefined;

  const ruleAbove = lower.lastIndexOf(rule, phrase);
  let start = ruleAbove >= 0 && phrase - ruleAbove < 800 ? ruleAbove : phrase;
  while (lower[start - 1] === '_') start--;

  let end = Math.max(...ends);
  const pass = (mark: string, within: number): void => {
    const at = lower.indexOf(mark, end);
    if (at >= 0 && at - end < within) end = at + mark.length;
  };
  pass('</a>', 250);
  pass('>', 120);
  pass(rule, 500);
  while (lower[end] === '_') end++;
  return [start, end];
}

/** Text or HTML without the join link, dial-in numbers and ids of a Teams invitation. */
export function _mailStripMeetingBoiler(text: string): string {
  // Only these letters: others may change their length in lower case.
  const lower = text.replace(/[A-Z]/g, (letter) => letter.toLowerCase());
  const invitation = ruledOff(lower) ?? headed(lower);
  if (!invitation) return text;
  const isHtml = /<[a-z][a-z0-9]*[\s/>]/.test(lower);
  const [from, end] = invitation;
  const start = isHtml ? lower.lastIndexOf('>', from) + 1 : from;
  const note = isHtml
    ? '<div style="color:#888;font-size:11px;font-style:italic">[Teams meeting details removed from quote — the invite is on the thread]</div>'
    : '[Teams meeting details removed from quote]';
  return text.slice(0, start) + note + text.slice(end);
}
