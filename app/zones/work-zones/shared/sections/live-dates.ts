/** Texts outlive the days that they speak of. These rules keep what has passed from being shown as still to come. */
import { rawLines } from '#core/shared/raw-lines.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { anyMonth, monthsByName } from '#book/records/shared/read-day.ts';
import { sentencesOf } from '#book/records/shared/sentences.ts';
import type { AccountBrief } from '#day/briefs/shared/account-brief.ts';
import { openingOf } from '#zones/hub/shared/cut.ts';
import { momentOf, type MeetingRow } from '../meetings.ts';
import { amountOf } from '../rules.ts';
import { day, inLine, listed, opening } from './lines.ts';

const hour = 3_600_000;
const mostSteps = 5;
const shortestSummary = 30;
/** The day on which a step was written down, at its end; it is not one that the step is for. */
const writtenAfter = /\s+\((?:[A-Z][a-z]{2}\s+\d{1,2}|\d{4}-\d{2}-\d{2})\)\s*$/;
const writtenBefore = /^(?:on\s+)?\d{4}-\d{2}-\d{2}\s*:/i;
const isToCome = new RegExp(
  rawLines`
    \b(?:
      will|shall|should|must|upcoming|scheduled|slated|planned|plans?|planning|expected|expects?|expecting|anticipated|
      anticipates?|due|next|booked|(?:set|confirmed|rescheduled|postponed) (?:for|to)|going to|pending|awaiting|
      target(?:s|ed|ing)|(?:aim|hope|intend|want)s? to|(?:aiming|hoping|looking) to|to be|starts|begins|tentatively|invited
    )\b
  `,
  'i',
);
/** "To be signed by" and "to have it signed by" tell of no signature yet. */
const hasHappened = new RegExp(
  rawLines`
    (?<!\b(?:be\s+(?:\w+\s+)?|to\s+(?:get|have)\s+(?:\w+\s+){1,3}))\b
    (?:
      held|took place|happened|occurred|completed|finished|concluded|done|met|attended|joined|signed|sent|delivered|received|
      visited|went (?:well|ahead|live)
    )\b
  `,
  'i',
);
const told = 'said|told|asked|wrote|called|confirmed|agreed|decided|requested|mentioned|replied|approved';
/** "After the demo on 11/20 …", "On 11/20 Dana said that …", "They asked on 11/20 for …": the day has passed, what follows may still come. */
const tellsOfPast = new RegExp(
  [
    String.raw`^(?:after|since|following)\b[^.,]{0,40}\d`,
    String.raw`^on\s[^,]{0,12}\d.*\b(?:${told})\b`,
    String.raw`(?<!\b(?:be|is|are|as)\s+)\b(?:${told})\s+(?:\w+\s+)?on\b`,
  ].join('|'),
  'i',
);

type Brief = Pick<AccountBrief, 'summary' | 'updatedAt' | 'lastRunAt'> | null | undefined;
/** `changedAt` is when somebody last changed it; `updatedAt` moves with each write of the app's own. */
export type Deal = Partial<Opportunity> & { changedAt?: string };

function midnight(now: number): number {
  return new Date(now).setHours(0, 0, 0, 0);
}

/** A day without a year is the one nearest to now. */
function dayTime(year: number | undefined, month: number, date: number, now: number): number {
  if (month < 1 || month > 12 || date < 1 || date > 31) return NaN;
  const at = (one: number): number => new Date(one, month - 1, date).getTime();
  if (year !== undefined) return at(year);
  const thisYear = new Date(now).getFullYear();
  return [thisYear - 1, thisYear, thisYear + 1].map(at).reduce((best, time) => (Math.abs(time - now) < Math.abs(best - now) ? time : best));
}

const monthOf = (name = ''): number => monthsByName.get(name.toLowerCase()) ?? 0;
const monthFirst = new RegExp(String.raw`(?<!\p{L})(${anyMonth})\.?\s+(\d{1,2})(?:st|nd|rd|th)?\b(?:,?\s+((?:19|20)\d{2})\b)?`, 'giu');
const dayFirst = new RegExp(
  String.raw`\b(\d{1,2})(?:st|nd|rd|th|er|\.)?\s+(?:de\s+)?(${anyMonth})(?!\p{L})(?:\.?,?\s+(?:de\s+)?((?:19|20)\d{2})\b)?`,
  'giu',
);

/** Of "Dec 29–31" the last day counts. */
const spanOfDays = /\b([a-z]{3,9}\.?\s+)\d{1,2}(?:st|nd|rd|th)?\s*[-–]\s*(?=\d{1,2}(?:st|nd|rd|th)?\b(?![/-]))/gi;

function datesIn(given: string, now: number): number[] {
  const text = given.replace(spanOfDays, '$1');
  const whole = text.matchAll(/\b(\d{4})-(\d{2})-(\d{2})\b/g);
  const slashed = text.matchAll(/(?<![\d/])(\d{1,2})\/(\d{1,2})(?:\/(\d{2,4}))?(?![\d/])/g);
  // As most of the world writes them; without its year only after a word that leads to a day, for chapters look alike.
  const dotted = text.matchAll(/(?<![\d.])(\d{1,2})\.(\d{1,2})\.((?:20)?\d{2})(?![\d.]*\d)/g);
  const shortDotted = text.matchAll(/(?<=\b(?:am|ab|bis|vom|zum|den)\s)(\d{1,2})\.(\d{1,2})\.(?!\s?\d)/gi);
  // A verb is no month: "20 may come".
  const inWords = [...text.matchAll(dayFirst)].filter(([, , name]) => name !== 'may');
  const yearOf = (digits?: string): number | undefined => (digits ? Number(digits) + (digits.length === 2 ? 2000 : 0) : undefined);
  return [
    ...[...whole].map(([, year, month, date]) => dayTime(Number(year), Number(month), Number(date), now)),
    ...[...slashed].map(([, month, date, year]) => dayTime(yearOf(year), Number(month), Number(date), now)),
    ...[...dotted, ...shortDotted].map(([, date, month, year]) => dayTime(yearOf(year), Number(month), Number(date), now)),
    ...[...text.matchAll(monthFirst)].map(([, name, date, year]) => dayTime(yearOf(year), monthOf(name), Number(date), now)),
    ...inWords.map(([, date, name, year]) => dayTime(yearOf(year), monthOf(name), Number(date), now)),
  ].filter((time) => !Number.isNaN(time));
}

/** Every day that a step names. */
export function stepDates(line: string, nowMs: number): number[] {
  return datesIn(line.replace(writtenAfter, ''), nowMs);
}

/** The lines that name no day, or one that has not passed. */
export function liveSteps(text: string, nowMs: number): string {
  const isLive = (dates: number[]): boolean => !dates.length || Math.max(...dates) >= midnight(nowMs);
  return text
    .split(/\r?\n/)
    .filter((line) => isLive(stepDates(line, nowMs)))
    .join('\n');
}

/** The prose without what it calls still to come though its day has passed; never cut down to a stub. */
export function liveSummary(text: string, nowMs: number): { text: string; dropped: number } {
  const whole = text.trim();
  const sentences = sentencesOf(whole);
  const kept = sentences.filter((sentence, at) => {
    const dates = datesIn(at ? sentence : sentence.replace(writtenBefore, ''), nowMs);
    const hasPassed = dates.length > 0 && Math.max(...dates) < midnight(nowMs);
    return !hasPassed || !isToCome.test(sentence) || hasHappened.test(sentence) || tellsOfPast.test(sentence);
  });
  const short = kept.join(' ').trim();
  const dropped = sentences.length - kept.length;
  return dropped && short.length >= shortestSummary ? { text: short, dropped } : { text: whole, dropped: 0 };
}

/** A typed next step can outlive the brief: it counts only where the brief says nothing, or is older than the deal's last change. */
export function typedStep({ nextStep, updatedAt = '', changedAt = updatedAt }: Deal, brief: Brief): string {
  const isNewer = Date.parse(changedAt) > Date.parse(brief?.updatedAt || brief?.lastRunAt || '');
  return !brief?.summary?.trim() || isNewer ? (nextStep?.trim() ?? '') : '';
}

/** The steps that calls left on a deal, else the typed one, each without its bullet. */
export function stepsOf(deal: Deal, brief: Brief, nowMs: number): string[] {
  const live = (text: string): string[] => listed(liveSteps(text, nowMs));
  const fromCalls = live(deal.dealSummary?.['nextSteps'] ?? '');
  return fromCalls.length ? fromCalls : live(typedStep(deal, brief));
}

export interface Stand {
  brief: Brief;
  opps: readonly Deal[];
  meetings: readonly MeetingRow[];
  nowMs: number;
}

/** Where an account stands and what comes next. */
export function standOf({ brief, opps, meetings, nowMs }: Stand): string {
  const summary = openingOf(liveSummary(brief?.summary ?? '', nowMs).text, 900);
  const open = opps.filter(isOpen).toSorted((a, b) => amountOf(b) - amountOf(a));
  const steps = new Map<string, string>();
  for (const step of open.flatMap((deal) => stepsOf(deal, brief, nowMs))) {
    const key = step.slice(0, 60).toLowerCase();
    if (steps.size < mostSteps && !steps.has(key)) steps.set(key, opening(step, 200));
  }
  const next = meetings.filter(({ at, done }) => !done && momentOf(at) >= nowMs - hour).toSorted((a, b) => a.at.localeCompare(b.at))[0];
  const bullets = [
    ...(next ? [`- Next meeting: ${[inLine(next.label, 120) || 'Meeting', day(next.at)].filter(Boolean).join(', ')}`] : []),
    ...[...steps.values()].map((step) => `- ${step}`),
  ];
  return [...(summary ? [summary] : []), ...(bullets.length ? [...(summary ? [''] : []), '**What’s next**', ...bullets] : [])].join('\n');
}
