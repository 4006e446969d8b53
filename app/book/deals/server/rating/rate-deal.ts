import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { communications } from '#outreach/engagement/server/door.ts';
import { _powerRating, _ratingFromMetrics, _ratingLetter } from '#outreach/engagement/shared/ratings.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import type { OppRating, RatingFactor } from '../../shared/rating-routes.ts';
import { _stageProgress } from '../../shared/stages.ts';
import { _dealSummaryScore, _meetingMomentum, type MeetingSignals } from './factors.ts';

const dayMs = 86_400_000;

function meetingsOf(activities: readonly Activity[], now: number): MeetingSignals {
  const times = activities
    .filter(({ activityType = '', status }) => /meet|demo|visit|on-?site/i.test(activityType) && status !== 'cancelled')
    .flatMap(({ meetingStart, completedAt, date, dueDate }) => Date.parse(meetingStart || completedAt || date || dueDate || '') || []);
  const held = times.filter((time) => time <= now);
  const booked = times.filter((time) => time > now);
  const days = (from: number, to: number): number => Math.floor((to - from) / dayMs);
  return {
    meetingCount: held.length,
    upcomingCount: booked.length,
    daysSinceLast: held.length ? days(Math.max(...held), now) : null,
    daysToNext: booked.length ? days(now, Math.min(...booked)) : null,
  };
}

/** Who the deal is made with: its main contact and the people linked to it. */
function peopleOf({ store }: App, deal: Opportunity): Contact[] {
  return store.findLeanIds('contact', [deal.contactId ?? '', ...store.getLinked(deal.id)]);
}

type Known = readonly [key: RatingFactor['key'], label: string, weight: number, score: number | null];

async function factorsOf(app: App, deal: Opportunity): Promise<Known[]> {
  const people = peopleOf(app, deal);
  const persona = app.loadConfig().aiPersona;
  const companyId = deal.companyId ?? '';
  const [metrics, activities] = await Promise.all([
    app.use(communications).with(companyId, people),
    companyId ? app.store.find('activity', { companyId }) : [],
  ]);
  const powers = people.flatMap(({ jobTitle, title }) => (jobTitle || title ? [_powerRating(jobTitle || title, persona).score] : []));
  const fit = Number(companyId && app.store.get('company', companyId)?.icpScore) || null;
  const { qualScore } = _dealSummaryScore(deal.dealSummary);
  const own = activities.filter(({ opportunityId }) => !opportunityId || opportunityId === deal.id);
  return [
    ['relationship', 'Relationship', 25, _ratingFromMetrics(metrics).score],
    ['power', 'Power and access', 15, powers.length ? Math.max(...powers) : null],
    ['qual', 'Qualification', 25, qualScore === null ? null : qualScore * 100],
    ['stage', 'Stage', 20, _stageProgress(deal.stage).p * 100],
    ['meetings', 'Meetings', 10, activities.length ? _meetingMomentum(meetingsOf(own, app.now())) * 100 : null],
    ['icp', 'Fit of the account', 5, fit],
  ];
}

function noteOn(factors: readonly RatingFactor[]): string {
  const known = factors.filter((factor) => factor.known).toSorted((a, b) => a.score - b.score);
  const [weakest, strongest] = [known[0], known.at(-1)];
  if (!weakest || !strongest || weakest === strongest) return 'Too little is on file to say more.';
  return `Strongest: ${strongest.label.toLowerCase()}. Weakest: ${weakest.label.toLowerCase()}.`;
}

/** Grades a deal by what is on file; what nothing is known of has no say. */
export async function _computeOppRating(app: App, deal: Opportunity): Promise<OppRating> {
  const factors = (await factorsOf(app, deal)).map(([key, label, weight, score]): RatingFactor => ({
    key,
    label,
    weight,
    score: Math.round(score ?? 0),
    known: score !== null,
  }));
  const known = factors.filter((factor) => factor.known);
  const weights = known.reduce((sum, { weight }) => sum + weight, 0);
  const riskPenalty = Math.round(_dealSummaryScore(deal.dealSummary).riskPenalty * 100);
  const mean = known.reduce((sum, { score, weight }) => sum + score * weight, 0) / (weights || 1);
  const score = Math.max(0, Math.min(100, Math.round(mean - riskPenalty)));
  return { grade: _ratingLetter(score), score, factors, riskPenalty, note: noteOn(factors) };
}
