import { typesFrom, wordsOf, type ActivityType } from '#day/calendar/shared/activity-types.ts';
import type { MailThread } from '#mail/mailbox/shared/record-mail.ts';
import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { Activity } from './activity.ts';
import { textOf, type Note } from './note.ts';
import { endsHere } from './sentence-end.ts';

/** One line of a record's history: a note as it is stored, an activity or a thread of mails. */
export interface HistoryRow extends Partial<Note> {
  id: string;
  activityType?: string;
  _act?: Activity;
  _mail?: MailThread;
  /** The meeting that a note was written on, which has no row of its own then. */
  _meetingAct?: Activity;
  /** Another note stands for that meeting. */
  _isFurther?: boolean;
  /** A colleague's, out of the team's feed: it is read here, and theirs to change. */
  _isTheirs?: boolean;
}
export type RowKind = 'email' | 'meeting' | 'task' | 'ai' | 'file' | 'intel' | 'system' | 'note';

const isMeeting = /call|meet|onsite|visit|demo/i;
const kindOfNote: { readonly [kind: string]: RowKind } = {
  ai_summary: 'ai',
  ai_doc_summary: 'ai',
  document_extract: 'file',
  transcript: 'meeting',
  meeting: 'meeting',
  clip_profile: 'intel',
  stage_change: 'system',
  system: 'system',
  clip_enrich: 'system',
  pricing_metrics: 'system',
};

export function _zvNoteIsTx({ isTranscript, kind }: Partial<Note>): boolean {
  return isTranscript === true || kind === 'transcript';
}
/** Whether a note tells of a held meeting or call. */
export function _noteIsMeeting(note: Partial<Note>): boolean {
  return _zvNoteIsTx(note) || note.noteType === 'meeting' || note.noteType === 'call';
}

export function _zvNoteBucket(row: HistoryRow): RowKind {
  const { kind = '', noteType, source, system } = row;
  if (row._mail) return 'email';
  if (row._meetingAct) return 'meeting';
  if (row._act) return isMeeting.test(row.activityType || row._act.activityType || '') ? 'meeting' : 'task';
  const told = Object.hasOwn(kindOfNote, kind) ? kindOfNote[kind] : undefined;
  if (told === 'ai' || told === 'file') return told;
  if (told === 'meeting' || _noteIsMeeting(row)) return 'meeting';
  if (told === 'intel' || noteType === 'intel' || source === 'contact') return 'intel';
  return told === 'system' || system ? 'system' : 'note';
}

export function _zvActLabel(key: string, own?: readonly ActivityType[]): string {
  const known = typesFrom(own).find((type) => type.key === key);
  return known ? known.label || known.key : wordsOf(key) || 'Activity';
}

export function _zvNoteFirstLine(text: string): string {
  return (
    text
      .split('\n')
      .map((line) => line.trim())
      .find(Boolean) ?? ''
  );
}

const longest = 200;
const time = String.raw`\d{1,2}:\d{2}(?::\d{2})?`;
const word = String.raw`[\p{L}\p{M}\p{N}_.'’-]`;
/** What a recorder writes before the words that were spoken: the time, who speaks and when, who speaks. */
const prefixes = [
  new RegExp(String.raw`^\[?${time}\]?\s*[-–]?\s*`),
  new RegExp(String.raw`^\p{Lu}${word}*(?:\s+\p{Lu}${word}*){0,3}\s*[-–]\s*${time}\s*[-–]\s*`, 'u'),
  new RegExp(String.raw`^\p{Lu}${word}*(?:\s+[\p{L}\p{N}]${word}*){1,3}:\s*`, 'u'),
];

/** Lines of a transcript that hold no words: its format, a cue's number and times, who speaks and when. */
const unspoken = new RegExp(String.raw`^(?:WEBVTT\b.*|NOTE\b.*|\d+|${time}.*-->.*|[+\p{L}\d][^:!?;]{0,70}\s${time})$`, 'u');

/** The first words of a transcript. */
function spoken(text: string): string {
  const lines = text.slice(0, 2000).split('\n');
  const first = lines.map((one) => one.trim()).find((one) => one && !unspoken.test(one));
  const line = (first ?? _zvNoteFirstLine(text)).replace(/^<v\s[^>]*>|<\/v>$/g, '');
  const words = prefixes.reduce((rest, prefix) => rest.replace(prefix, ''), line).trim();
  return words.length < 2 ? line : words;
}

const opening = new RegExp(String.raw`^.{20,180}?${endsHere}[.!?](?=\s|$)`, 'u');

function firstSentence(text: string): string {
  const line = _zvNoteFirstLine(text);
  return (opening.exec(line)?.[0] ?? line).trim();
}

/** What a row is headed with, in one line. */
export function _zvNoteHeadline(row: HistoryRow, own?: readonly ActivityType[]): string {
  if (row._act) return (row._act.subject ?? '').trim().slice(0, longest) || _zvActLabel(row.activityType ?? '', own);
  if (row._mail) return (row._mail.subject || '(no subject)').trim().slice(0, longest);
  if (row.aiEvaluation && _noteIsMeeting(row)) return firstSentence(row.aiEvaluation).slice(0, longest);
  const text = textOf(row);
  return ((row.isTranscript ? spoken(text) : _zvNoteFirstLine(text)) || '(no text)').slice(0, longest);
}

/** When a note was written, as it says itself. */
export function _noteDateOf({ date, meetingDate, createdAt }: Partial<Note>): string | number | undefined {
  return date || meetingDate || createdAt;
}

/** The time of a note in milliseconds; 0 when nothing tells it. */
export function _noteTs(note: Partial<Note>): number {
  const date = _noteDateOf(note);
  if (typeof date === 'number') return date;
  const written = instantOf(date ?? '') || Date.parse(date ?? '');
  if (written) return written;
  const digits = (note.id ?? '').match(/\d+/g)?.at(-1) ?? '';
  return digits.length >= 10 ? Number(digits) : 0;
}

export function _sortNotesDesc<Given extends Partial<Note>>(notes: readonly Given[]): Given[] {
  return notes.toSorted((a, b) => _noteTs(b) - _noteTs(a));
}
