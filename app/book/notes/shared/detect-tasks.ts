import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { extractDate } from './parse/day.ts';
import { sentencesOf, unquoted } from './sentence-end.ts';
import { _notesClauseIsSpeech, _notesLooksLikeTranscript } from './speech.ts';

/** Something that a note says is to be done. */
export interface NoteTask {
  subject: string;
  /** The whole sentence. */
  notes: string;
}

const longest = 88;
const most = 12;

const bullet = /^(?:[-*•]|\d{1,2}[.)])\s+/;
const listed = /^(?:[-*•]\s*)?(?:\[ ?\]|to-?do\b:?|action(?: item)?s?:|next steps?:)\s*/i;
const promised =
  /\b(?:needs? to|have to|must|remember to|don['’]t forget to|(?:i|we)(?:['’]ll| will| should| need to|(?:['’]ve| have)? promised))\s+\p{L}/iu;
const ordered = new RegExp(
  rawLines`
    ^(?:please )?(?:
      send|call|e-?mail|ask|book|check|prepare|schedule|set up|arrange|order|write|draft|update|share|invite|confirm|follow ?-?up|
      circle back|get back
    )\s+\S
  `,
  'i',
);

/** "Call with Dana went well" and "Order #4711 shipped" tell of something, and ask for nothing. */
const tellsOf = new RegExp(
  rawLines`
    ^(?:call|e-?mail|book|check|schedule|order|draft|update|share|invite)\s+
    (?:
      (?:from|of|notes?|went|was|were|is|are|has|had|looks?|ended|bounced|shipped|arrived|confirmed)\b|#|
      with\b(?!.*\b(?:\p{L}+day|tomorrow|next week)\b)|.*\bwent\b
    )
  `,
  'iu',
);

/** "We will see", "I will be out" and "Call me at 555-0100" ask nothing of the user either. */
const noDeed = new RegExp(
  rawLines`
    \b(?:will|must|should|have to|needs? to|['’]ll)\s+
    (?:be (?:out|away|back|off)\b|see(?=$|[,;]| (?:how|what|if|whether)\b)|have (?:been|\p{L}+ed)\b)|
    ^(?:please )?(?:call|e-?mail) me\b
  `,
  'iu',
);

/** A subject that was cut within a word ends before it, and not on a small word. */
export function _zvTidySubject(subject: string): string {
  if (!subject.endsWith('…')) return subject;
  const words = subject.slice(0, -1);
  const end = words.lastIndexOf(' ');
  if (end < 40) return subject;
  const whole = words.slice(0, end).replace(/[\s,;:—–-]+$/, '');
  return `${whole.replace(/\s(?:and|or|but|the|an?|to|of|with|for|in|on|at|by)$/i, '')}…`;
}

/** The tasks in a note's own words; none in a transcript, whose commitments are read by an AI. */
export function _notesDetectTasks(text: string): NoteTask[] {
  if (_notesLooksLikeTranscript(text)) return [];
  const found = new Map<string, NoteTask>();
  for (const sentence of sentencesOf(unquoted(text.slice(0, 20_000)))) {
    const notes = sentence.trim();
    const clause = notes
      .replace(listed, '')
      .replace(bullet, '')
      .replace(/(?<!\b[ap]\.m|\b[0-3]?\d\.(?:0?\d|1[0-2]))[.!;]+$/, '')
      .trim();
    const isTask =
      clause.length > 3 &&
      (listed.test(notes) || (!noDeed.test(clause) && ((ordered.test(clause) && !tellsOf.test(clause)) || promised.test(clause))));
    if (!isTask || clause.endsWith('?') || _notesClauseIsSpeech(clause)) continue;
    const subject = clause.length > longest ? `${clause.slice(0, longest)}…` : clause;
    found.set(clause.toLowerCase(), { subject: _zvTidySubject(subject), notes });
  }
  return [...found.values()].slice(0, most);
}

/** When a task is due: "tomorrow" is counted from when its note was written. Today where it names no day, or one that has passed. */
export function taskDay({ notes }: Pick<NoteTask, 'notes'>, written: Date, now: Date): string {
  const [named = '', today] = [extractDate(notes, written)?.date, localDay(now)];
  return named > today ? named : today;
}
