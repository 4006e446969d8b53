import { html, type Html } from '#core/page/html.ts';
import { figure } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { scoresOf, type AuditScores } from '#book/companies/shared/analysis.ts';
import { _cfDayOf, _zvTodayLocal, localDay, shownForm } from '../../shared/calendar-day.ts';
import type { Formatter } from '../grid/state.ts';
import { ownerPostWords } from '../../shared/cell-value.ts';
import { emptyMark, isEmpty, readJson, tinted, toned, toneFor, type Tone } from './marks.ts';

const dayMs = 86_400_000;
const longestSummary = 80;

function buyerFits(value: unknown, row: AnyRecord): Html {
  const count = Number(value);
  if (!count) return emptyMark;
  const high = Number(row['buyerFitsHigh']);
  return html`<b class="num">${count}</b> ${high > 0 && tinted(`${high} high`, 'green', `${high} of them a high fit`)}`;
}

function ownerAbsentee(value: unknown): Html {
  if (isEmpty(value)) return emptyMark;
  const words = ownerPostWords(value);
  return words !== 'elsewhere'
    ? html`<span class="muted">${words}</span>`
    : tinted(words, 'amber', 'Their post goes somewhere other than the house');
}

const statusTones: { readonly [status: string]: Tone } = { replied: 'green', 'opt-out': 'red', REMOVE: 'red' };

function status(value: unknown): Html {
  if (isEmpty(value)) return emptyMark;
  const word = String(value);
  return tinted(capital(word), Object.hasOwn(statusTones, word) ? (statusTones[word] ?? 'muted') : 'muted');
}

function createdAt(value: unknown): Html {
  const text = String(value ?? '');
  const time = new Date(text);
  // A bare day is that day wherever the user is.
  const day = _cfDayOf(text) || localDay(time);
  if (!day) return emptyMark;
  const days = Math.floor((Date.now() - time.getTime()) / dayMs);
  // In the morning, yesterday evening is not "today".
  const age = Math.max(days, day < _zvTodayLocal() ? 1 : 0);
  const badge =
    age < 1 ? html`<b class="fresh">today</b>` : age < 8 && html`<span class="${age < 3 ? 'fresh' : 'muted'}">${age}d ago</span>`;
  return html`${figure(shownForm(day))} ${badge}`;
}

function rating(value: unknown): Html {
  if (isEmpty(value)) return emptyMark;
  return html`<b class="num">${toned(
    value,
    toneFor(Number(value), [
      [80, 'green'],
      [60, 'lime'],
      [40, 'amber'],
    ]),
  )}</b>`;
}

/** The tone of a lead's score, the same wherever it shows. */
export function scoreTone(score: number): Tone {
  return toneFor(score, [
    [85, 'green'],
    [70, 'cyan'],
    [55, 'amber'],
    [40, 'orange'],
  ]);
}

function leadScore(value: unknown): Html {
  if (isEmpty(value)) return emptyMark;
  const score = Number(value);
  if (Number.isNaN(score)) return html`${value}`;
  return html`<span class="num">${tinted(value, scoreTone(score))}</span>`;
}

interface Audit {
  performance?: unknown;
  score?: unknown;
  mobile?: unknown;
  desktop?: unknown;
}

/** A bare figure up to one is a part of a hundred; a scorecard tells by its other scores. */
function scoreOf(part: unknown): number {
  const card = (typeof part === 'object' && part ? part : { score: part }) as Audit;
  const value = card.performance ?? card.score;
  if (isEmpty(value)) return NaN;
  return scoresOf({ ...card, performance: Number(value) } as AuditScores).performance ?? NaN;
}

function lighthouse(value: unknown): Html {
  if (isEmpty(value)) return emptyMark;
  const audit = readJson(value) as Audit | null | undefined;
  const score = scoreOf(audit?.mobile ?? audit?.desktop ?? audit);
  if (Number.isNaN(score)) return html`<span class="muted">audited</span>`;
  return html`<b class="num">${toned(
    score,
    toneFor(score, [
      [90, 'green'],
      [50, 'amber'],
    ]),
  )}</b>`;
}

function notesSummary(value: unknown): Html {
  if (isEmpty(value)) return emptyMark;
  const summary = readJson(value) as { text?: unknown } | null | undefined;
  const text = String(summary?.text ?? (typeof value === 'string' ? value : ''));
  if (!text) return emptyMark;
  return html`<span title="${text}">${text.length > longestSummary ? `${text.slice(0, longestSummary)}…` : text}</span>`;
}

function notesSummaryHistory(value: unknown): Html {
  const summaries = readJson(value);
  if (!Array.isArray(summaries) || !summaries.length) return emptyMark;
  return html`<span class="muted">${counted(summaries.length, 'summary', 'summaries')}</span>`;
}

/** How fields of these names are shown in every grid that has no way of its own. */
export const _defaultFormatters: { [field: string]: Formatter } = {
  buyerFits,
  ownerAbsentee,
  status,
  createdAt,
  rating,
  leadScore,
  lighthouse,
  notesSummary,
  notesSummaryHistory,
};
