// A business card or a profile's head, pasted on top of a note: who it is of, in which job and at which firm.
import { rawLines } from '#core/shared/raw-lines.ts';
import { _capIsOrgLine, _SIG_TITLE_RE, _sigTitleLine } from '#mail/mailbox/shared/reading/signature.ts';

/** A name as it is compared: in lower case, its words one blank apart, without marks. */
export const norm = (name: string | null | undefined): string =>
  (name ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{M}]+/gu, ' ')
    .trim();

/** Empty where the note doesn't tell. */
export interface Card {
  person: string;
  title: string;
  company: string;
  /** By which way they met. */
  channel: string;
}

const CHANNELS: readonly (readonly [RegExp, string])[] = [
  [/\blinked ?in\b/i, 'linkedin'],
  [/\bwhats ?app\b/i, 'whatsapp'],
  [/\b(?:sms|texted|text message|imessage)\b/i, 'text'],
  [/\b(?:zoom|google meet|teams (?:call|meeting)|webinar|video call)\b/i, 'video'],
  [/\b(?:called|phoned|phone call|voicemail|spoke (?:to|with))\b/i, 'call'],
  [/\b(?:trade show|conference|expo|booth|meetup)\b/i, 'event'],
  [/\b(?:met|lunch|coffee|visited|on-?site)\b/i, 'meeting'],
  [/\b(?:e-?mail(?:ed)?|inbox)\b/i, 'email'],
];
const HEADLINE = /^(.{2,80}?) (?:at|@) (.{2,80})$/;
const firstWords = `met meet meeting call called calling spoke talked talk chat chatted had have saw see visited visit left lunch dinner breakfast coffee
  i we he she they it you ran run introduced intro sat stopped dropped send sent email emailed texted follow demo need needs just great good thanks
  looking look works worked working was were is are the my our this that there follow-up reminder remind ask asked wants want will arrived see`;
const NOT_A_TITLE_START: ReadonlySet<string> = new Set(firstWords.split(/\s+/));
const CO_CONNECTORS: ReadonlySet<string> = new Set('& + and of the for in on de del la le du des et und van von der y e'.split(' '));

/** Words that two or three capitals in a row may be, and that are nobody's name. */
const noName = new RegExp(
  rawLines`
    \b(?:
      regards|thanks|thank|hello|dear|meeting|notes?|follow|next|steps?|call|contact|info|about|team|street|avenue|road|new|
      united|the|and|inc|llc|ltd|gmbh|corp|group|company|foods|bank|university
    )\b
  `,
  'i',
);
/** "Met José Garcia" and "Called Mom" are sentences; "Will Smith" is none. */
const saysWhatWasDone = (line: string): boolean => !/^will\s/i.test(line) && NOT_A_TITLE_START.has(line.toLowerCase().split(/\s+/)[0]!);
const looksLikeName = (line: string): boolean => !noName.test(line) && !_SIG_TITLE_RE.test(line) && !saysWhatWasDone(line);

/** Whether a line holds a person's name and nothing else. */
export function lineIsName(given: string | null | undefined): boolean {
  const line = (given ?? '').trim();
  const words = line.split(/\s+/);
  if (!line || line.length > 48 || words.length < 2 || words.length > 3) return false;
  return words.every((word) => /^\p{Lu}[\p{L}\p{M}'’-]+$/u.test(word)) && looksLikeName(line);
}

/** "Call me at 3?" and "see you at 10 on Friday" name an hour. */
const anHour = /^\d{1,2}(?:[:.]\d\d)?(?: ?(?:[ap]\.?m|h|uhr|o.?clock)\b.*| on \w+day.*|\W*)$/i;

/** Whether a phrase is written as the name of a firm. */
export function looksLikeCompany(given: string | null | undefined): boolean {
  const phrase = (given ?? '').trim().replace(/[.,;:]+$/, '');
  const [first = '', ...others] = phrase.split(/\s+/);
  if (phrase.length < 2 || phrase.length > 60 || anHour.test(phrase) || others.length > 5 || !/^[\p{Lu}\d]/u.test(first)) return false;
  return others.every((word) => /^[\p{Lu}\d]/u.test(word) || CO_CONNECTORS.has(word.toLowerCase()));
}

interface Headline {
  at: number;
  title: string;
  company: string;
}

function headlineIn(lines: readonly string[]): Headline | undefined {
  for (const [at, line] of lines.entries()) {
    const [, title = '', company = ''] = HEADLINE.exec(line)?.map((part) => part.trim()) ?? [];
    const firstWord = (title.toLowerCase().split(/\s+/)[0] ?? '').replace(/[^a-z]/g, '');
    if (company && !NOT_A_TITLE_START.has(firstWord) && looksLikeCompany(company)) {
      return { at, title, company: company.replace(/[.,;:]+$/, '') };
    }
  }
  return undefined;
}

/** The post and the firm that stand right below a name, as signatures have them. */
function belowName(written: string, person: string): Pick<Card, 'title' | 'company'> {
  const lines = written.split(/\r?\n/).map((line) => line.trim());
  const [first = '', second = ''] = lines.slice(lines.indexOf(person) + 1);
  const isFirm = (line: string): boolean => _capIsOrgLine(line) && looksLikeCompany(line);
  const title = _sigTitleLine(first) && !isFirm(first) ? first : '';
  const company = [first, title && second].find((line) => line && isFirm(line)) ?? '';
  return { title, company };
}

/** What is pasted comes first: below its head a note is prose, where no greeting may become a contact. */
export function readCard(text: string | null | undefined, { selfNames = [] }: { selfNames?: readonly string[] } = {}): Card {
  const written = text ?? '';
  const lines = written
    .split(/\r?\n/)
    .flatMap((line) => line.trim() || [])
    .slice(0, 8);
  const headline = headlineIn(lines);
  const own = new Set(selfNames.map(norm));
  const isPerson = (line = ''): boolean => lineIsName(line) && !own.has(norm(line));
  const above = headline && lines[headline.at - 1];
  const person = isPerson(above) ? above : lines.find((line, at) => at !== headline?.at && isPerson(line));
  const channel = CHANNELS.find(([pattern]) => pattern.test(written))?.[1] ?? '';
  const { title, company } = headline ?? (person ? belowName(written, person) : { title: '', company: '' });
  return { person: person ?? '', title, company, channel };
}
