import { everyAddress } from '#core/shared/header-addresses.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { PooledFeedback, Showing } from '#packs/homes/shared/home-records.ts';
import type { StopPool } from '../../shared/day-feedback.ts';
import type { Question } from '../../shared/showing-day.ts';

/** What one person said of one home, with the questions as they were asked. */
export interface RatedShowing extends Showing {
  questions?: Question[];
}

const mostNotes = 40;

const telephone = /(?<![\d$€£.,])(?:\+\d[\d\s().-]{7,16}\d|(?:1[\s.-]?)?\(?\d{3}\)?[\s.-]?\d{3}[\s.-]?\d{4})(?!\d)/g;

/** By what people sign; a couple may stand as one buyer. */
function signedAs(buyers: readonly unknown[]): string[] {
  const names = buyers.flatMap((buyer) => {
    const { first } = splitName(text(buyer));
    return [text(buyer), first, ...first.split(/\s*(?:&|\band\b)\s*/)].map((name) => name.trim());
  });
  return [...new Set(names)].filter((name) => name.length > 1);
}

/** Others read what a buyer wrote, so it has neither their name nor that of whom they came with, nor where to reach them. */
function unsigned(note: string, names: readonly string[]): string {
  const plain = note.replace(everyAddress, '…').replace(telephone, '…');
  if (!names.length) return plain.trim();
  const known = `(?:${names.map((name) => RegExp.escape(name)).join('|')})`;
  const people = String.raw`${known}(?:\s*(?:[&+,]|\band\b)\s*${known})*`;
  const signature = new RegExp(String.raw`(?:^|[\s,–—-]+)${people}[\s.!]*$`, 'iu');
  // Within a sentence, "will" and "may" are words.
  const text = plain.replace(signature, (end) => (/^ +\p{Ll}/u.test(end) ? end : ''));
  return text.replaceAll(new RegExp(String.raw`(?<!\p{L})${people}(?!\p{L})`, 'gu'), '…').trim();
}

/** The value under which an answer is counted: an option's own, also where its words were stored. */
function counted({ options = [] }: Question, answer: unknown): string {
  const said = text(answer);
  return options.find(({ v }) => v === said)?.v ?? options.find(({ l }) => l === said)?.v ?? said;
}

/** The answers of all buyers together, without a name; the agent's own count nowhere. */
export function pooled(showings: readonly RatedShowing[]): PooledFeedback {
  const byField: StopPool['byField'] = {};
  const sums = new Map<string, number[]>();
  const narrative: { text: string }[] = [];
  // Who comes together signs for one another.
  const onDay = Map.groupBy(showings, ({ showingDayId }) => showingDayId);
  let n = 0;
  for (const { answers = {}, questions = [], feedback, role, showingDayId } of showings) {
    if (role === 'agent') continue;
    const names = signedAs((onDay.get(showingDayId) ?? []).map(({ buyer }) => buyer));
    let said = 0;
    for (const question of questions) {
      const { key, label, kind, options, max } = question;
      const value = counted(question, answers[key]);
      if (!value) continue;
      said += 1;
      if (kind === 'text') {
        narrative.push({ text: unsigned(value, names) });
        continue;
      }
      const cell = (byField[key] ??= {
        label,
        kind,
        counts: {},
        ...(options && { options: [...options] }),
        ...(kind === 'scale' && { max: max ?? 5 }),
      });
      // The question may have had other choices on another day.
      const chosen = options?.find(({ v }) => v === value);
      if (chosen && !cell.options?.some(({ v }) => v === value)) cell.options = [...(cell.options ?? []), chosen];
      cell.counts![value] = (cell.counts![value] ?? 0) + 1;
      if (kind === 'scale') sums.set(key, [...(sums.get(key) ?? []), Number(value)]);
    }
    if (text(feedback)) narrative.push({ text: unsigned(text(feedback), names) });
    if (said || text(feedback)) n += 1;
  }
  for (const [key, values] of sums) byField[key]!.avg = Math.round((values.reduce((sum, one) => sum + one, 0) / values.length) * 10) / 10;
  return { structured: { n, byField }, narrative: narrative.filter((note) => note.text).slice(-mostNotes) };
}

/** From 1 for the best answer to 0 for the worst; undefined for what has no order. */
export function rankOf(question: Question, answer: unknown): number | undefined {
  const { kind, options = [], max = 5 } = question;
  if (kind === 'scale') {
    const value = Number(text(answer) || Number.NaN);
    return max > 1 && !Number.isNaN(value) ? Math.min(1, Math.max(0, (value - 1) / (max - 1))) : undefined;
  }
  const at = kind === 'chips' && options.length > 1 ? options.findIndex(({ v }) => v === counted(question, answer)) : -1;
  return at < 0 ? undefined : 1 - at / (options.length - 1);
}

/** What the buyers made of a home, from 0 to 100, and over how many answers. */
export function scoreOf(showings: readonly RatedShowing[]): { score: number | null; rated: number } {
  const ranks = showings
    .filter(({ role }) => role !== 'agent')
    .flatMap(({ answers = {}, questions = [] }) => questions.flatMap((question) => rankOf(question, answers[question.key]) ?? []));
  const sum = ranks.reduce((total, one) => total + one, 0);
  return { score: ranks.length ? Math.round((sum / ranks.length) * 100) : null, rated: ranks.length };
}

/** A stop as the day's card and the agents' mails show it: its answers as bars, and one score over them all. */
export function _sdStopPool({ said }: { said: readonly RatedShowing[] }): StopPool {
  return { byField: pooled(said).structured?.byField ?? {}, ...scoreOf(said) };
}

export interface WorstQuestion {
  key: string;
  label: string;
  /** From 1 for the best answer to 0 for the worst. */
  avg: number;
  n: number;
}
/** The question that ran worst over a day, for the advice on it; the agent's answers count too. */
export function _sdAdviceWorstQ(stops: readonly { said: readonly RatedShowing[] }[]): WorstQuestion | undefined {
  const asked = new Map<string, { label: string; sum: number; n: number }>();
  for (const { answers = {}, questions = [] } of stops.flatMap(({ said }) => said))
    for (const question of questions) {
      const rank = question.kind !== 'text' && question.options?.length ? rankOf(question, answers[question.key]) : undefined;
      if (rank === undefined) continue;
      const { label, sum, n } = asked.get(question.key) ?? { label: question.label, sum: 0, n: 0 };
      asked.set(question.key, { label, sum: sum + rank, n: n + 1 });
    }
  return [...asked]
    .flatMap(([key, { label, sum, n }]) => (n > 1 ? [{ key, label, avg: sum / n, n }] : []))
    .toSorted((a, b) => a.avg - b.avg)[0];
}
