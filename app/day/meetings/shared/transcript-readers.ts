import { rawLines } from '#core/shared/raw-lines.ts';

/** Readers of transcripts that come as text. Each gives one line a turn, `Name (m:ss): said`, and leaves any other text alone. */

export interface Reading {
  /** The text as it was when there is no reading. */
  text: string;
  /** The reading is shorter than what was read. */
  changed: boolean;
  /** In the order in which they first speak. */
  speakers: string[];
  turns: number;
}
interface Turn {
  name: string;
  at: string;
  text: string;
}

const fewestTurns = 3;
const single = (text: string): string => text.replace(/\s+/g, ' ').trim();
const untouched = (text: string): Reading => ({ text, changed: false, speakers: [], turns: 0 });

/** `3:24`, or `1:03:24` from an hour on. */
export function _txClock(hours: number, minutes: number, seconds: number): string {
  const [inAll, two] = [hours * 60 + minutes, (figure: number): string => String(figure).padStart(2, '0')];
  const whole = Math.floor(inAll / 60);
  return whole ? `${whole}:${two(inAll % 60)}:${two(seconds)}` : `${inAll}:${two(seconds)}`;
}

/** Adds what was said to the turns; it goes on with the last one when the same person speaks. */
export function _txPush(turns: Turn[], name: string, at: string, said: string): void {
  const text = single(said);
  const last = turns.at(-1);
  if (!text) return;
  if (last?.name === name) last.text += ` ${text}`;
  else turns.push({ name, at, text });
}

export function _txFinish(source: string, preamble: string, turns: readonly Turn[]): Reading {
  if (turns.length < fewestTurns) return untouched(source);
  const lines = turns.map(({ name, at, text }) => `${name} (${at}): ${text}`);
  const text = [...(preamble ? [preamble] : []), ...lines].join('\n');
  return { text, changed: text.length < source.length, speakers: [...new Set(turns.map(({ name }) => name))], turns: turns.length };
}

interface Marker {
  name: string;
  at: string;
  from: number;
  to: number;
}

/** What stands between the markers is what each person said; what stands before the first is a title. */
function turnsBetween(raw: string, markers: readonly Marker[], clean = (said: string, _name: string): string => said): Reading {
  const turns: Turn[] = [];
  for (const [index, { name, at, to }] of markers.entries()) _txPush(turns, name, at, clean(raw.slice(to, markers[index + 1]?.from), name));
  return _txFinish(raw, raw.slice(0, markers[0]?.from).trim(), turns);
}

function markersIn(raw: string, pattern: RegExp): Marker[] {
  return [...raw.matchAll(pattern)].flatMap(({ 0: whole, 1: written = '', 2: at = '', index }) => {
    // A dash may lead to the clock.
    const name = written.replace(/[\s–—|-]+$/, '');
    return name.length < 2 ? [] : [{ name, at, from: index, to: index + whole.length }];
  });
}

/** A time in words, for screen readers, in the program's language: "3 minutes 24 seconds". */
const inWords = String.raw`\d+ \p{L}+(?: \d+ \p{L}+){0,2}`;
/**
 * "de Vries", "van der Berg" and "+44 20 7946 0000" speak too, and with a wide gap before the clock whatever a guest has
 * typed. Copied from the program's window, the clock stands below the name, behind its words.
 */
const teamsHead = new RegExp(
  rawLines`
    ^[ \t]*
    ((?:(?:\p{Ll}{1,3}['’ -]){0,3}[\p{Lu}\p{Lo}]|\+\d|\p{Ll}(?=[^\n]*(?:\t| {2}|\n)\d))[^\n:!?;]{0,58}?)
    (?:[ \t]+|\s+${inWords}\s*)(\d{1,2}:\d{2}(?::\d{2})?)[ \t]*\r?$
  `,
  'gmu',
);
/** The same time again, and perhaps the name: the first line below. */
const spokenTime = new RegExp(String.raw`^\s*(.{0,60}?)[ \t]*\b${inWords}[ \t]*\r?\n(?=\s*\S)`, 'u');
const ofTime = /\d (?:hour|min|se[ck]|stund)/i;
/** A transcript begins with the meeting; a day's programme doesn't. */
const latestBegin = 5;

/** A name and a clock on a line of their own, and below it what was said. */
export function _txTeamsReader(raw: string): Reading {
  const markers = markersIn(raw, teamsHead);
  const [minutes = Infinity] = (markers[0]?.at ?? '').split(':').map(Number);
  if (markers.length < fewestTurns || minutes >= latestBegin) return untouched(raw);
  return turnsBetween(raw, markers, (said, name) =>
    said.replace(spokenTime, (line, before) => (before === name || (!before && ofTime.test(line)) ? '' : line)),
  );
}

const dashHead = /^[ \t]*(\p{L}[\p{L}\p{M}\d .'’-]{0,58}?)[ \t]+-[ \t]+(\d{1,2}:\d{2}(?::\d{2})?)[ \t]+-[ \t]+/gmu;

/** `Name - 0:07 - said`. */
export function _txDashReader(raw: string): Reading {
  const markers = markersIn(raw, dashHead);
  return markers.length < fewestTurns ? untouched(raw) : turnsBetween(raw, markers);
}

const cue = /^\s*(?:\d+\s+)?(\d{1,2}):(\d{1,2})(?::(\d{1,2}))?[.,]\d{1,3}\s*-->\s*\d/;
/** The number or the key of a cue, on the line before its times. */
const cueKey = /^\s*(?:\d+|[\da-f]{8}-[\da-f-]{27}(?:\/[\d-]+)?)\s*$/i;
const voice = /^<v\s+([^>]{1,60})>(.*)$/;
/** `Ann Lee: said`, as some programs write it within a cue. */
const named = /^(\p{Lu}[\p{L}\p{M}\d.'’-]*(?: [\p{Lu}\d(][\p{L}\p{M}\d.'’()-]*){1,4}): +(.*)$/u;
/** The same where a program writes it in each cue: "Dana" and "Tom’s iPhone" speak too. */
const labelled = /^([\p{L}\d+][^:]{0,59}): +(.*)$/u;
/** A remark on a cue, such as how sure its words are. */
const remark = /^NOTE\b/;
/** How the words are to look. */
const looks = /<\/?(?:[biuc]|font|ruby|rt|lang)\b[^>]*>/gi;

/** Short speech ends with a mark, and long speech has more words. Half a sentence of a subtitle begins or ends in lower case. */
function looksLikeName(line: string): boolean {
  const words = line.split(/\s+/);
  const isHalfSentence = words.length > 2 && [words[0], words.at(-1)].some((word = '') => /^\p{Ll}/u.test(word));
  return line.length <= 60 && !/[.!?,;:]$/.test(line) && words.length <= 6 && !isHalfSentence && /^[\p{L}'"‘’“”(]/u.test(line);
}

function readCue(lines: readonly string[], speaker: RegExp): { name: string; said: string } {
  let name = '';
  const said: string[] = [];
  for (const line of lines) {
    const [, tagged, words = line] = voice.exec(line) ?? (name ? undefined : speaker.exec(line)) ?? [];
    name ||= tagged?.trim() ?? '';
    if (!name && !said.length && looksLikeName(line)) name = line;
    // A longer cue goes on below, and its tag ends there.
    else said.push(words.replace(/<\/v>$/, ''));
  }
  // A line that stands alone was said, however much it looks like a name.
  if (!said.length) return { name: 'Speaker', said: name };
  return { name: name || 'Speaker', said: said.join(' ') };
}

/** A file of cues: a line of times, then the speaker and what was said. */
export function _txVttReader(raw: string): Reading {
  const preamble: string[] = [];
  const cues: { at: string; lines: string[] }[] = [];
  const all = raw.split(/\r?\n/);
  for (const [index, line] of all.entries()) {
    if (cueKey.test(line) && cue.test(all[index + 1] ?? '')) continue;
    const found = cue.exec(line);
    const text = line.replace(looks, '').trim();
    if (remark.test(text)) continue;
    if (found) {
      const [first = 0, second = 0, third] = found.slice(1, 4).map((part) => (part === undefined ? undefined : Number(part)));
      cues.push({ at: third === undefined ? _txClock(0, first, second) : _txClock(first, second, third), lines: [] });
    } else if (text && cues.length) cues.at(-1)?.lines.push(text);
    else if (text && !/^webvtt/i.test(text)) preamble.push(text);
  }
  const withLabel = cues.filter(({ lines: [first = ''] }) => labelled.test(first)).length;
  const speaker = withLabel > cues.length / 2 ? labelled : named;
  const turns: Turn[] = [];
  for (const { at, lines } of cues) {
    const { name, said } = readCue(lines, speaker);
    _txPush(turns, name, at, said);
  }
  return _txFinish(raw, preamble.slice(0, 3).join(' ').slice(0, 300), turns);
}

/** The best reading of a text, for a model to read: much shorter than the transcript, and clearer. */
export function _transcriptForModel(raw: string): Reading {
  let best = untouched(raw);
  for (const read of [_txTeamsReader, _txDashReader, _txVttReader]) {
    const reading = read(raw);
    if (reading.turns > best.turns) best = reading;
  }
  return best;
}
