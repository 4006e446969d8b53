import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { communications } from '#outreach/engagement/server/door.ts';
import { _effPower, _powerRating, _ratingFromMetrics } from '#outreach/engagement/shared/ratings.ts';
import { teammates } from '#team/sync/server/door.ts';
import { accountOf, type Opportunity } from '../../shared/opportunity.ts';
import type { Milestones, OppRating, RatedDeal, RatingFactor } from '../../shared/rating-routes.ts';
import { _stageProgress, isOpen } from '../../shared/stages.ts';
import { timeOf } from '../../shared/stall.ts';
import { _dealSummaryScore, _meetingMomentum } from './factors.ts';
import { type DealSignals, signalsOf } from './signals.ts';
import { staleDays, staleTasks } from './stale-task.ts';

/** Who the deal is made with: its main contact and the people linked to it. */
function peopleOf({ store }: App, deal: Opportunity): Contact[] {
  return store.findLeanIds('contact', [deal.contactId ?? '', ...store.getLinked(deal.id)]);
}

type Known = readonly [key: RatingFactor['key'], label: string, weight: number, score: number | null];

/** What the seller answered, lifted by the steps that are on file; a deal of which neither is known has no say. */
function qualificationOf(answered: number | null, { nda, discovery, discoveryBooked, demoHeld, demoBooked }: Milestones): number | null {
  const steps = [nda ? 1 : 0, discovery ? 1 : discoveryBooked ? 0.5 : 0, demoHeld ? 1 : demoBooked ? 0.5 : 0];
  const taken = steps.reduce((sum, step) => sum + step, 0) / steps.length;
  if (answered === null && !taken) return null;
  const known = answered ?? 0.4;
  return (known + (1 - known) * 0.4 * taken) * 100;
}

async function factorsOf(app: App, deal: Opportunity, signals: DealSignals): Promise<Known[]> {
  const people = peopleOf(app, deal);
  const persona = app.loadConfig().aiPersona;
  const companyId = accountOf(deal);
  const metrics = await app.use(communications).with(companyId, people);
  const powers = people.flatMap(({ id, jobTitle, title }) => {
    const engagement = _ratingFromMetrics(metrics.each.get(id) ?? {}).letter;
    return jobTitle || title ? [_effPower(_powerRating(jobTitle || title, persona).score, engagement).score] : [];
  });
  const fit = Number(companyId && app.store.get('company', companyId)?.icpScore) || null;
  const { qualScore } = _dealSummaryScore(deal.dealSummary);
  return [
    ['relationship', 'Relationship', 25, _ratingFromMetrics(metrics).score],
    ['power', 'Power and access', 15, powers.length ? Math.max(...powers) : null],
    ['qual', 'Qualification', 25, qualificationOf(qualScore, signals.milestones)],
    ['stage', 'Stage', 20, _stageProgress(deal.stage).p * 100],
    ['meetings', 'Meetings', 10, signals.isKnown ? _meetingMomentum(signals.meetings) * 100 : null],
    ['icp', 'Fit of the account', 5, fit],
  ];
}

function noteOn(factors: readonly RatingFactor[]): string {
  const known = factors.filter((factor) => factor.known).toSorted((a, b) => a.score - b.score);
  const [weakest, strongest] = [known[0], known.at(-1)];
  if (!weakest || !strongest || weakest === strongest) return 'Too little is on file to say more.';
  return `Strongest: ${strongest.label.toLowerCase()}. Weakest: ${weakest.label.toLowerCase()}.`;
}

/** A young deal has its stage against it, so these ask less than the letters of people do. */
const bands: readonly (readonly [least: number, letter: string])[] = [
  [75, 'A'],
  [60, 'B'],
  [45, 'C'],
  [30, 'D'],
];

/** Grades a deal by what is on file; what nothing is known of has no say. */
export async function rate(app: App, deal: Opportunity, signals: DealSignals): Promise<OppRating> {
  const factors = (await factorsOf(app, deal, signals)).map(([key, label, weight, score]): RatingFactor => ({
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
  const letter = bands.find(([least]) => score >= least)?.[1] ?? 'F';
  return { letter, score, factors, riskPenalty, note: noteOn(factors) };
}

function daysInStage({ stageEnteredAt, createdAt }: Opportunity, now: number): number {
  const since = timeOf(stageEnteredAt) || timeOf(createdAt);
  return since ? Math.floor((now - since) / 86_400_000) : 0;
}

/** Lists, the head of a deal and the AI show the rating without working it out. A colleague's deal is rated where its mails are. */
export async function keepRating({ store, use }: App, deal: Opportunity, { letter, score }: OppRating): Promise<void> {
  const isKept = deal.dealGrade === letter && Number(deal.dealScore) === score;
  if (!isKept && use(teammates).looksAfter(deal) && store.get('opportunity', deal.id))
    await store.patch('opportunity', deal.id, { dealGrade: letter, dealScore: score }, { actor: 'system', onlyChanges: true });
}

/** Rates a deal for its screen, and keeps a task on one that sits in its stage for too long. */
export async function rateForScreen(app: App, deal: Opportunity): Promise<RatedDeal> {
  const signals = await signalsOf(app, deal);
  const rating = await rate(app, deal, signals);
  const days = daysInStage(deal, app.now());
  // Whoever looks at a colleague's deal has nothing to do about it.
  if (isOpen(deal) && days > staleDays && app.use(teammates).looksAfter(deal)) await app.use(staleTasks)._ensureStaleOppTask(deal, days);
  if (isOpen(deal)) await keepRating(app, deal, rating);
  return { ok: true, ...rating, grade: rating.letter, ms: signals.milestones, sg: signals.sources };
}
