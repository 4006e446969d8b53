/** Finds the name of an event beside its date. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { greeting } from '#mail/mailbox/shared/reading/greeting.ts';
import { timesIn } from '../../shared/clock-times.ts';
import { zoneIn } from '../../shared/written-time.ts';
import { isTitle, label } from './lines.ts';

const weekdays = [
  rawLines`
    (?:mon|tues?|wed(?:nes)?|thu(?:rs?)?|fri|sat(?:ur)?|sun)(?:day)?|montag|dienstag|mittwoch|donnerstag|freitag|samstag|sonntag|mo|
    di|mi|do|fr|sa|so
  `,
  rawLines`
    lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche|lunes|martes|miércoles|jueves|viernes|sábado|domingo|lunedì|martedì|
    mercoledì|giovedì|venerdì|sabato
  `,
  rawLines`
    maandag|dinsdag|woensdag|donderdag|vrijdag|zaterdag|zondag|mandag|tirsdag|onsdag|torsdag|fredag|lørdag|søndag|måndag|tisdag|
    lördag|söndag
  `,
].join('|');
const leads =
  'on|for|at|the|by|until|from|is|will be(?: held)?|(?:will )?takes? place|am|den|dem|der|vom|ab|bis|für|ist|findet|le|du|dès|a lieu|el|il|op|på';
/** What leads from a title or a sentence to its day. */
const beforeDay = new RegExp(`(?:(?:^|[\\s,;:|·–—-]+)(?:${weekdays}|${leads})\\.?)+$`, 'i');
const leadsToDay = new RegExp(`(?<!\\p{L})(?:${leads})(?!\\p{L})`, 'iu');

const clockFirst = /^\d{1,2}[:.]\d\d(?:\s?[ap]m)?(?:\s?[-–]\s?\d{1,2}[:.]\d\d(?:\s?[ap]m)?)?\s+/i;

/** What stands before the date in its line: a heading of its own, or the beginning of a sentence that leads to it. */
function beforeDate(line: string, date: string): { heading: string; sentence: string } {
  const [before = ''] = label.test(line) ? [] : line.split(date);
  const said = greeting.test(before) ? before.replace(/^[^,]{1,40},\s*/, '') : before;
  const words = said.replace(clockFirst, '').replace(/[\s,:;|·–—-]+$/, '');
  const [tail = ''] = beforeDay.exec(words) ?? [];
  const lead = words.slice(0, words.length - tail.length);
  if (!isTitle(lead)) return { heading: '', sentence: '' };
  // One word alone says little.
  return !leadsToDay.test(tail) && lead.includes(' ') ? { heading: lead, sentence: '' } : { heading: '', sentence: lead };
}

/** What follows the date in its line, behind a dash: "Thu, Jan 14, 2:30 PM – Demo", or "Jan 14 – Demo – 2:30 PM". */
function afterDate(line: string, date: string): string {
  const after = line.slice(line.indexOf(date) + date.length);
  const [whole = ''] = /(?<=(?:\s[–—-]|:)\s+)\p{L}[^()]*(?:\([^()]*\))?$/u.exec(after) ?? [];
  const parts = [whole, ...after.split(/\s[–—|-]\s/).slice(1)].map((words) => words.trim());
  // The city behind "Kickoff (Oslo)" makes it no time zone.
  const isZone = (words: string): boolean => Boolean(zoneIn(words.replace(/\s*\([^()]*\)$/, '')));
  const isTime = (words: string): boolean => /^\d\d?[.:]\d\d/.test(words) || Boolean(timesIn(words).start);
  return (date && parts.find((words) => isTitle(words) && !isTime(words) && !isZone(words))) || '';
}

/** The same where its time follows the title, as in a list of dates: "Jan 14: Demo, 2:30 PM". */
function beforeTime(line: string, date: string): string {
  const [, words = ''] =
    /^\s*[:–—-]\s+(\p{L}.*?)[\s,(@]+(?:at\s+|um\s+)?\d{1,2}(?:[:.]\d\d|\s?[ap]\.?m\b|\s?uhr\b)/iu.exec(line.split(date)[1] ?? '') ?? [];
  return date && isTitle(words) ? words : '';
}

/** The same behind its time: "14/01/2027 10:00 Site visit". */
function afterTime(line: string, date: string): string {
  const rest = line.slice(line.indexOf(date) + date.length).replace(/^[\s,]+/, '');
  const words = rest.replace(clockFirst, '');
  return date && words !== rest && /^\p{Lu}(?!hr\b)/u.test(words) && isTitle(words) && !zoneIn(words) ? words : '';
}

/** A title beside the date, and words there that may name the event if nothing else does. */
export function titlesOn(line: string, date: string): { title: string; words: string } {
  const { heading, sentence } = beforeDate(line, date);
  return { title: heading || afterDate(line, date), words: sentence || beforeTime(line, date) || afterTime(line, date) };
}
