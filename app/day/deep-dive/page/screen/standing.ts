/** How the account stands, at a glance: its ratings, and what happened lately. The deal report prints the same ratings. */
import { nearDay } from '#book/records/shared/near-day.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, pill, row, partHead } from '#core/page/kit.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { companyAnalysis, scoresOf, type StoredAnalysis } from '#book/companies/shared/analysis.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { type Note, textOf } from '#book/notes/shared/note.ts';
import { loggedActivityId } from '#book/notes/shared/promise.ts';
import { _zvTodayLocal, localDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { noteList } from '#book/records/shared/record-routes.ts';
import { activityList } from '#day/calendar/shared/activity-routes.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import {
  type AccountStanding,
  companyDealRatings,
  companyRelationship,
  type DealRating,
} from '#outreach/engagement/shared/relationship-routes.ts';
import type { DeepDiveSection } from './section.ts';

type Relationship = Partial<AccountStanding> | undefined;
interface DealRatings {
  ok: boolean;
  deals?: DealRating[];
}

/** What an account's ratings are drawn from; what could not be read is absent. */
export interface Ratings {
  a?: StoredAnalysis | undefined;
  rel?: Relationship;
  deals?: DealRatings | undefined;
}

export async function _ddFetchRatings(companyId: string, name: string): Promise<Ratings> {
  const [analysis, standing, deals] = await Promise.all([
    ask(companyAnalysis, { companyId }),
    ask(companyRelationship, { companyId, name }),
    ask(companyDealRatings, { companyId, name }),
  ]);
  return { a: analysis.ok ? analysis : undefined, rel: standing.ok ? standing : undefined, deals };
}

interface Cell {
  label: string;
  grade: string;
  sub: string;
}

function dealCell(deals: readonly DealRating[]): Cell[] {
  const best = deals.reduce<DealRating | undefined>((top, deal) => (!top || (deal.score ?? 0) > (top.score ?? 0) ? deal : top), undefined);
  return best ? [{ label: 'Opportunity', grade: best.grade ?? '', sub: typeof best.score === 'number' ? `${best.score}/100` : '' }] : [];
}

function relationshipCells(standing: NonNullable<Relationship>): Cell[] {
  const { ok, rating, ghosted, metrics, power, depth } = standing;
  if (!ok && !rating && !ghosted) return [];
  const engaged = metrics ? `${metrics.engagedCount}/${metrics.contactCount} eng` : '';
  return [
    { label: 'Relationship', grade: ghosted ? '👻' : (rating ?? ''), sub: engaged },
    ...(power ? [{ label: 'Power', grade: power.letter, sub: power.label }] : []),
    ...(depth ? [{ label: 'Depth', grade: depth.letter, sub: depth.label }] : []),
  ];
}

function siteCells({ lighthouse }: StoredAnalysis): Cell[] {
  if (!lighthouse?.hasData) return [];
  const scores = { 'Perf M': scoresOf(lighthouse.mobile).performance, 'Perf D': scoresOf(lighthouse.desktop).performance };
  return Object.entries(scores).flatMap(([label, score]) => (score === null ? [] : [{ label, grade: '', sub: String(score) }]));
}

/** The ratings that there are, in their order. */
export function ratingCells({ a, rel, deals }: Ratings, record: Partial<AnyRecord> = {}): Cell[] {
  const grade = a?.icpGrade || firstText(record, 'icpGrade');
  const score = String(a?.icpScore ?? firstText(record, 'icpScore'));
  const fit = grade || score ? [{ label: 'ICP', grade, sub: score && `${score}/100` }] : [];
  return [...(deals?.ok ? dealCell(deals.deals ?? []) : []), ...(rel ? relationshipCells(rel) : []), ...fit, ...(a ? siteCells(a) : [])];
}

function cellHtml({ label, grade, sub }: Cell): Html {
  return html`<div class="dd-rating"><small>${label}</small><b class="${grade && on._gradeColor(grade)}">${grade || '—'}</b><span class="muted">${sub}</span></div>`;
}

export function _ddRatingsBlockHtml(a: Ratings['a'], rel: Ratings['rel'], deals: Ratings['deals'], record?: Partial<AnyRecord>): Html | '' {
  const cells = ratingCells({ a, rel, deals }, record);
  return (cells.length && html`${partHead({ title: 'All ratings' })}<div class="dd-ratings">${cells.map(cellHtml)}</div>`) || '';
}

const ink: Record<string, string> = { A: '#16a34a', B: '#16a34a', C: '#d97706', D: '#dc2626', F: '#dc2626' };

/** The same for a white page, which knows no theme. */
export function _ddRatingsReportHtml(
  a: Ratings['a'],
  rel: Ratings['rel'],
  deals: Ratings['deals'],
  record?: Partial<AnyRecord>,
): Html | '' {
  const one = ({ label, grade, sub }: Cell): Html =>
    html`<td style="border:1px solid #ddd;padding:8px 12px;text-align:center"><div style="font-size:10px;letter-spacing:.06em;text-transform:uppercase;color:#777">${label}</div><div style="font-size:20px;font-weight:700;color:${ink[grade.charAt(0)] ?? '#555'}">${grade || '—'}</div><div style="font-size:11px;color:#777">${sub}</div></td>`;
  const cells = ratingCells({ a, rel, deals }, record);
  return cells.length ? html`<h2>Ratings</h2><table style="border-collapse:collapse"><tr>${cells.map(one)}</tr></table>` : '';
}

export async function _ddFetchTimeline(companyId: string): Promise<{ acts: Activity[]; notes: Note[] }> {
  const [activities, written] = await Promise.all([ask(activityList, { companyId, rollup: '1' }), ask(noteList, { about: companyId })]);
  const all = 'records' in written ? (written.records as Note[]) : [];
  const notes = all.filter((note) => note.entityType === 'company' && String(note.entityId) === companyId && !_isAiNote(note));
  // A call that one of these notes tells of is read there.
  const told = new Set(notes.map(loggedActivityId));
  return { acts: activities.ok ? activities.activities.filter(({ id }) => !told.has(id)) : [], notes };
}

interface Moment {
  when: string;
  label: string;
  text: string;
}
const mostMoments = 20;

function ofActivity(activity: Activity): Moment {
  const { activityType = '', meetingStart, allDay, completedAt, date, dueDate, createdAt, subject, notes } = activity;
  // `date` is when it was written down.
  const start = allDay ? daysOf(activity).dateKey : meetingStart;
  const known = /meeting/i.test(activityType) ? 'Meeting' : /call/i.test(activityType) ? 'Call' : '';
  return {
    when: start || completedAt || date || dueDate || createdAt || '',
    label: known || on._zvActLabel(activityType),
    text: subject || notes || '',
  };
}

function ofNote(note: Note): Moment {
  return {
    when: note.createdAt ?? '',
    label: note.scopeOverride === 'external' ? 'External note' : 'Note',
    text: textOf(note).slice(0, 160),
  };
}

export function _ddTimelineHtml(activities: readonly Activity[], notes: readonly Note[]): Html | '' {
  const today = _zvTodayLocal();
  // A weekly call is on the calendar for months ahead, and would take the place of all that was.
  const moments = [...activities.map(ofActivity), ...notes.map(ofNote)].filter(({ when }) => when && localDayOf(when) <= today);
  const latest = moments.toSorted((a, b) => (a.when < b.when ? 1 : -1)).slice(0, mostMoments);
  const one = ({ when, label, text }: Moment): Html =>
    row({
      title: text || '—',
      detail: pill(label, label === 'Meeting' || label === 'Call' ? 'text' : 'muted'),
      figure: nearDay(when),
    });
  return latest.length ? html`${partHead({ title: 'Activity timeline' })}${latest.map(one)}` : '';
}

/** A grade as a card of its own; a word in the place of a letter is written small. */
function gradeCard({ label, grade, sub }: Cell): Html {
  return html`<div class="dd-grade-card"><small class="cut">${label}</small><b class="dd-grade ${grade && on._gradeColor(grade)}${grade.length > 2 && ' word'}">${grade || '—'}</b><span class="cut muted">${sub}</span></div>`;
}

const mostPeople = 12;

export const standing: DeepDiveSection = {
  key: 'analysis',
  label: 'Analysis',
  companiesOnly: true,
  cards: ['analysis'],
  async load({ id, record }) {
    const [{ a, rel, deals }, { acts, notes }] = await Promise.all([
      _ddFetchRatings(id, firstText(record, 'companyName', 'name')),
      _ddFetchTimeline(id),
    ]);
    return () => {
      const cells = ratingCells({ a, rel, deals }, record);
      const people =
        rel?.perContact?.flatMap(({ name, power, powerLabel }) => (power ? [{ label: name, grade: power, sub: powerLabel }] : [])) ?? [];
      const cards =
        people.length > 0 &&
        html`${partHead({ title: 'Decision power' })}<div class="dd-grade-cards">${people.slice(0, mostPeople).map(gradeCard)}</div>${people.length > mostPeople && html`<p class="hint">and ${people.length - mostPeople} more</p>`}`;
      const reason = rel?.reason && html`<p class="dd-line muted">${rel.reason}</p>`;
      const none = !cells.length && empty({ text: 'Nothing is rated yet.' });
      return html`${_ddRatingsBlockHtml(a, rel, deals, record)}${none}${reason}${cards}${_ddTimelineHtml(acts, notes)}`;
    };
  },
};
