/** What makes a template weak, and where its opening stands. */
import { decodeEntities } from '#core/server/html-sanitize.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { greeting } from '#mail/mailbox/shared/reading/greeting.ts';
import { percent } from '#outreach/sequences/shared/ab-test.ts';

const MIN_SENDS = 20;
const OPEN_FLOOR = 0.2;
/** The sends from which an hour, a day or a side of a trait says anything. */
const enough = 10;

export interface Rates {
  n: number;
  openRate: number;
  clickRate: number;
}
export interface Factor {
  label: string;
  withN: number;
  withoutN: number;
  clickLift?: number | null;
  clickSignificant?: boolean;
}
export interface Trait {
  word: string;
  shows: RegExp;
  lift: number;
  significant: boolean;
  n: number;
}

const knownTraits: readonly (readonly [label: RegExp, shows: RegExp, word: string])[] = [
  [/question/i, /\?/, 'asks a question'],
  [/personal/i, /\{\{\s*(?:first_?name|company\w*)\s*\}\}/i, 'is personalized'],
  [/number|digit/i, /\d/, 'has a number'],
  [/caps/i, /\b[A-Z]{3,}\b/, 'has a word in capitals'],
  [/emoji/i, /\p{Extended_Pictographic}/u, 'has an emoji'],
  [/\bre\b|prefix/i, /^\s*(?:re|fwd?)\s*:/i, 'poses as a reply'],
  [/bracket/i, /[[(]/, 'has brackets'],
];

export function traitsFrom(factors: readonly Factor[]): { hurts: Trait[]; helps: Trait[] } {
  const traits = factors.flatMap(({ label, withN, withoutN, clickLift: lift, clickSignificant: significant = false }): Trait | [] => {
    const [, shows, word] = knownTraits.find(([pattern]) => pattern.test(label)) ?? [];
    return shows && word && typeof lift === 'number' && Math.min(withN, withoutN) >= enough
      ? { word, shows, lift, significant, n: withN }
      : [];
  });
  return { hurts: traits.filter(({ lift }) => lift <= -0.3), helps: traits.filter(({ lift }) => lift >= 0.2) };
}

/** The reasons why a template is weak; none for one that isn't, or has too few sends to tell. */
export function flag({ n, openRate, clickRate }: Rates, subject: string, account: Rates, hurts: readonly Trait[]): string[] {
  if (n < MIN_SENDS) return [];
  const isUnopened = openRate < OPEN_FLOOR || openRate < account.openRate / 2;
  const average = account.openRate ? ` — this account averages ${percent(account.openRate)}` : '';
  const shown = isUnopened || clickRate < account.clickRate / 2 ? hurts.filter(({ shows }) => shows.test(subject)) : [];
  return [
    ...(isUnopened ? [`${percent(openRate)} open on ${n} sends${average}`] : []),
    ...shown.map(
      ({ word, lift, significant }) => `Subject ${word}: ${percent(lift)} clicks on this account${significant ? ' (significant)' : ''}`,
    ),
  ];
}

const dayNames = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

/** When this account's mail is opened most, as in "Tuesdays around 9am (48% open)"; empty while nobody can tell. */
export function bestWindow(hours: readonly (Rates & { hour: number })[], dows: readonly (Rates & { dow: number })[]): string {
  const top = <Slot extends Rates>(slots: readonly Slot[]): Slot | undefined =>
    slots.filter(({ n }) => n >= enough).toSorted((a, b) => b.openRate - a.openRate)[0];
  const [hour, day] = [top(hours), top(dows)];
  const rate = (hour ?? day)?.openRate;
  if (rate === undefined) return '';
  const words = [
    day && `${dayNames[day.dow]}s`,
    hour && `around ${hour.hour % 12 || 12}${hour.hour < 12 ? 'am' : 'pm'}`,
    `(${percent(rate)} open)`,
  ];
  return words.filter(Boolean).join(' ');
}

const stripped = (text: string, isHtml: boolean): string => {
  const words = isHtml ? decodeEntities(text.replace(/<[^<>]*>/g, ' ')) : text;
  return words.replace(/\s+/g, ' ').trim();
};
/** "Hi {{FirstName}}," and "Sehr geehrte Damen und Herren," alone in their paragraph. */
const isSalutation = (words: string): boolean =>
  greeting.test(words) ? /^[^.?\n]{0,50}[,!:]$|^[^.?,\n]{0,45}$/.test(words) : /^\{\{[^.?\n]{0,40}[,!:]$/.test(words);

/** Where the first paragraph after the salutation stands; nowhere in HTML without paragraphs, or where it holds a link that new words would lose. */
function openingIn(body: string): { start: number; end: number; isHtml: boolean } | undefined {
  const isHtml = /<[a-z][^<>]*>/i.test(body);
  const paragraphs = isHtml ? /(?<=<p(?:\s[^<>]*)?>)[^]*?(?=<\/p>)/gi : /\S[^]*?(?=\n\s*\n|$)/g;
  const found = [...body.matchAll(paragraphs)].find(([paragraph]) => {
    const words = stripped(paragraph, isHtml);
    return words !== '' && !isSalutation(words);
  });
  if (!found || (isHtml && /<(?:a|img)\b/i.test(found[0]))) return undefined;
  return { start: found.index, end: found.index + found[0].length, isHtml };
}

export function openingOf(body: string): string {
  const at = openingIn(body);
  return at ? stripped(body.slice(at.start, at.end), at.isHtml).slice(0, at.isHtml ? undefined : 400) : '';
}

export function replaceOpening(body: string, opening: string): string {
  const at = opening ? openingIn(body) : undefined;
  return at ? body.slice(0, at.start) + (at.isHtml ? xmlText(opening) : opening) + body.slice(at.end) : body;
}
