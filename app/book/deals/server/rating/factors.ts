import { DEAL_SUMMARY_FIELDS, type DealSummary } from '../../shared/summary-fields.ts';

export interface SummaryScore {
  /** The mean of the answers, from 0 to 1; null without any. */
  qualScore: number | null;
  qualCount: number;
  riskPenalty: number;
}

export function _dealSummaryScore(summary: DealSummary = {}): SummaryScore {
  const scores: number[] = [];
  let riskPenalty = 0;
  for (const field of DEAL_SUMMARY_FIELDS) {
    const answer = summary[field.key];
    if (field.type !== 'enum' || !answer) continue;
    const score = field.scores?.[answer];
    if (score !== undefined) scores.push(score);
    riskPenalty = field.penalty?.[answer] ?? riskPenalty;
  }
  const sum = scores.reduce((all, score) => all + score, 0);
  return { qualScore: scores.length ? sum / scores.length : null, qualCount: scores.length, riskPenalty };
}

export interface MeetingSignals {
  meetingCount?: number;
  upcomingCount?: number;
  daysSinceLast?: number | null;
  daysToNext?: number | null;
}

function byDays(days: number | null, unknown: number, steps: readonly (readonly [most: number, part: number])[], beyond: number): number {
  if (days === null) return unknown;
  return steps.find(([most]) => days <= most)?.[1] ?? beyond;
}

/** How much a deal moves, by the meetings that were held and those that are booked. */
export function _meetingMomentum({
  meetingCount = 0,
  upcomingCount = 0,
  daysSinceLast = null,
  daysToNext = null,
}: MeetingSignals = {}): number {
  const held = [0, 0.45, 0.7, 0.85, 1][Math.min(meetingCount, 4)] ?? 0;
  const recent = byDays(
    daysSinceLast,
    0.4,
    [
      [14, 1],
      [30, 0.85],
      [60, 0.6],
      [120, 0.35],
    ],
    0.15,
  );
  if (upcomingCount)
    return Math.min(
      1,
      0.45 * held +
        0.3 * recent +
        0.25 *
          byDays(
            daysToNext,
            0.7,
            [
              [7, 1],
              [21, 0.85],
            ],
            0.7,
          ),
    );
  return meetingCount ? 0.6 * held + 0.4 * recent : 0.08;
}
