import { phrase } from '#core/shared/phrase.ts';

// A thread's summary is a few lead lines and then items: `[ ]` for what is open, `[x]` for what is done. One that was drawn
// from the user's internal notes ends with "(internal)". These are the rules that every summary passes before it is shown.

const itemMark = /^\[[ xX]\]\s*/;
/** At the end of the line, or wherever a model put it. */
export const internalMark: RegExp = /\s*\(internal(?: notes?| calls?)?\)(?:[.\s]*$)?/i;
/** The worked example of the instructions, which a model may echo as a fact. */
const echoedExample = 'nda received on file in documents 12 aug';

/** Models make a list of the items, say that a summary follows, and head the open and the done ones. */
const listMark = /^(?:[-*•]|\d+[.)])\s+(?=\[[ xX]?\])/;
const announced = /^(?:(?:sure|certainly|okay)\b.*|(?:here(?:['’]s| is)|summary|\**summary\**)\b[^.]*):$/i;

const heading = /^(?:#+\s.*|(?:still |what(?: is|['’]s) )?(?:open|done|completed|pending|outstanding|actions?|next|to-?do)(?: \w+)?:)$/i;

const linesOf = (summary: string | undefined): string[] =>
  (summary ?? '')
    .split('\n')
    .map((line) =>
      line
        .trim()
        .replace(listMark, '')
        .replace(/^\[\]\s*/, '[ ] ')
        .replace(/\*\*(.+?)\*\*/g, '$1'),
    )
    .filter((line) => line && !announced.test(line) && !heading.test(line));
const bare = (line: string): string => line.replace(itemMark, '').replace(internalMark, '');
const keyOf = (line: string): string =>
  bare(line)
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

/** A summary as others may read it: without the lines that were drawn from the user's internal notes. */
export function _shareStripInternal(summary: string): string {
  const lines = summary.split('\n').filter((line) => !internalMark.test(line));
  return lines.join('\n').trim();
}

/** Leaves the first of the items that say the same, and tells no day that has gone as one to come. */
export function _threadSumClean(summary: string | undefined, now: Date = new Date()): string {
  const said = new Set(['', echoedExample]);
  const kept = linesOf(summary).filter((line) => !itemMark.test(line) || (!said.has(keyOf(line)) && said.add(keyOf(line))));
  return _thrSumTime.settle(kept.join('\n'), now);
}

const common: ReadonlySet<string> = new Set(
  `the and for are but not you your yours with that this these those they them their there then than from have has had was were will
  would could should can may been being about into over after before our ours its his her him she who what when where which while
  also just still any all some more most very get got let please thanks thank regards hello dear need needs out now one`.split(/\s+/),
);
/** Scripts that are written without blanks are compared by pairs of characters. */
const unspaced = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u;

/** Who asks when we can deliver is told of as waiting for the delivery date. */
const ending = /(?<=\p{L}{3})(?:ations?|ments?|ings?|als?|ies|ed|es|[esy])$/u;

/** The words of a text that carry its content, without their endings, and its numbers without their separators. */
export function _sumWords(text: string): string[] {
  const words =
    text
      .toLowerCase()
      .replace(/(?<=\d),(?=\d{3})/g, '')
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return words.flatMap((word) => {
    if (unspaced.test(word)) return Array.from({ length: Math.max(1, word.length - 1) }, (_, at) => word.slice(at, at + 2));
    return /^\d/.test(word) || (word.length > 2 && !common.has(word)) ? word.replace(ending, '') : [];
  });
}

/** Whether a text of some length is written in English: its small words stand in no other language. */
function isEnglish(text: string): boolean {
  const [small, all] = [/\b(?:the|and|you|your|with|that|this|from|they|please|thanks)\b/gi, /\p{L}+/gu].map(
    (words) => text.match(words)?.length ?? 0,
  );
  return small! > all! / 40;
}

/** The words by which a summary is checked: none where it tells in English of a thread in another language, whose words it can't repeat. */
export function wordsToGround(summary: string, thread: string): Set<string> {
  return new Set(isEnglish(summary) && !isEnglish(thread) ? [] : _sumWords(thread));
}

/** Drops the items that share no word with the thread. `thrWords` is made with `_sumWords`. */
export function _threadSumGround(summary: string | undefined, thrWords: ReadonlySet<string> | undefined): string {
  if (!thrWords?.size) return summary ?? '';
  const all = [...thrWords].join(',');
  const isRooted = (line: string): boolean =>
    _sumWords(bare(line)).some((word) => thrWords.has(word) || (/^\d/.test(word) && all.includes(word)));
  const lines = linesOf(summary);
  const kept = lines.filter((line) => !itemMark.test(line) || isRooted(line));
  const hasOnlyLead = kept.length > 0 && kept.length < lines.length && !kept.some((line) => itemMark.test(line));
  return hasOnlyLead && !kept.some(isRooted) ? 'Nothing outstanding in this thread.' : kept.join('\n');
}

const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const month =
  '(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t|tember)?|oct(?:ober)?|(?:nov|dec)(?:ember)?)';
const date = '\\d{1,2}(?:st|nd|rd|th)?';
const aDay = new RegExp(
  `\\b(?:\\d{4}-\\d\\d-\\d\\d|(?:${month}\\.? ${date}|${date} (?:of )?${month})(?:,? \\d{4})?|\\d{1,2}/\\d{1,2}/\\d{4})\\b`,
  'gi',
);
/** "is booked for", and the same without its verb: "Demo booked for". */
const isToCome = /\b(?:is|are|was|were|has been|have been) (?:now )?(?:scheduled|booked|planned|set)\b/gi;
const toCome = new RegExp(
  // Not what somebody booked, nor what is "not yet scheduled" or "to be scheduled".
  String.raw`(?<!\b(?:not|yet|never|be|been|being|has|have|had|i|you|we|they|he|she|and|or|the|a|an) )` +
    String.raw`\b(?:scheduled|booked|planned)(?=:| (?:for|on|at|with)\b| ((?:(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*,? )?${aDay.source}))`,
  'gi',
);

/** A day without a year is the one nearest to now. */
function dayOf(text: string, now: Date): Date {
  if (/^[\d/-]+$/.test(text)) return new Date(text.includes('-') ? `${text}T00:00` : text);
  const [day = 1, year] = text.match(/\d+/g)?.map(Number) ?? [];
  const inMonth = months.findIndex((name) => text.toLowerCase().includes(name));
  const years = year ? [year] : [-1, 0, 1].map((away) => now.getFullYear() + away);
  const distance = (one: Date): number => Math.abs(one.getTime() - now.getTime());
  return years.map((one) => new Date(one, inMonth, day)).toSorted((a, b) => distance(a) - distance(b))[0]!;
}

function settleSentence(sentence: string, now: Date): string {
  const days = sentence.match(aDay) ?? [];
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  if (!days.length || !days.every((day) => dayOf(day, now) < today)) return sentence;
  return sentence
    .replace(isToCome, (words) => (/^(are|were|have)/i.test(words) ? 'were set' : 'was set'))
    .replace(toCome, (word, day?: string) => (/^\p{Lu}/u.test(word) ? 'Was set' : 'was set') + (day ? ' for' : ''))
    .replace(/\b([Uu])pcoming\b/g, (_, u) => (u === 'U' ? 'Past' : 'past'));
}

export const _thrSumTime: { settle(summary: string, now?: Date): string } = {
  /** A kept summary is read days later: a sentence whose days have all gone is put into the past. */
  settle: (summary, now = new Date()) =>
    summary
      .split(/(?<=\n|[.;!?] (?=\p{Lu}))/u)
      .map((sentence) => settleSentence(sentence, now))
      .join(''),
};

interface FiledNote {
  call?: boolean;
  at?: string;
  text: string;
}
/** What the account's record holds, so that a summary doesn't present it as open. */
export interface Grounding {
  docs: readonly { name: string; at?: string }[];
  acts: readonly { name: string; type?: string; at?: string; done?: boolean }[];
  opps: readonly { name: string; stage?: string }[];
  meetings?: readonly { name: string; at?: string; held?: boolean }[];
  /** Mails to the same people since the thread's last message, under other subjects. */
  sentSince?: readonly { at?: string; subject: string; to?: string }[];
  /** Notes that the other side may see, and those that it may not. */
  notesExt?: readonly FiledNote[];
  notesInt?: readonly FiledNote[];
}

/** The "already on file" block of the summary's prompt; empty when nothing is. */
export function _threadGroundingText({ docs, acts, opps, meetings = [], sentSince = [], notesExt = [], notesInt = [] }: Grounding): string {
  const line = (label: string, entries: string[], between = '; '): string => phrase(`${label}: `, entries.join(between), '\n');
  const note = ({ call, at, text }: FiledNote): string => `${call ? 'CALL ' : ''}${phrase('(', at, ') ')}${text}`;
  const lines = [
    line(
      'Documents',
      docs.map(({ name, at }) => name + phrase(' (', at, ')')),
    ),
    line(
      'Logged activity',
      acts.map(({ name, type, at, done }) => name + phrase(' [', type, ']') + phrase(' (', at, ')') + (done ? ' ✓' : '')),
    ),
    line(
      'Opportunities',
      opps.map(({ name, stage }) => name + phrase(' — ', stage)),
    ),
    line(
      'MEETINGS ON THE CALENDAR (BOOKED, THE INVITATION WAS SENT; "held" MEANS THE MEETING ALREADY TOOK PLACE)',
      meetings.map(({ name, at, held }) => name + phrase(' — ', at) + (held ? ' (held)' : '')),
    ),
    line(
      'SENT BY THE USER SINCE THIS THREAD’S LAST MESSAGE, UNDER OTHER SUBJECTS, TO THE SAME PEOPLE',
      sentSince.map(({ at, subject, to }) => `${phrase('', at, ' ')}"${subject}"${phrase(' to ', to)}`),
    ),
    line('Notes and calls (shareable)', notesExt.map(note), ' | '),
    line(
      'THE USER’S OWN INTERNAL NOTES AND CALLS (ANY ITEM DRAWN FROM THESE MUST END WITH THE WORD "(internal)")',
      notesInt.map(note),
      ' | ',
    ),
  ];
  return phrase(
    '\n\nALREADY ON FILE for this account (names and dates only; taken from the record, not from the thread):\n',
    lines.join(''),
  );
}
