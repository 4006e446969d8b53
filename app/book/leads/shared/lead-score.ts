import { route, type Route } from '#core/shared/route.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { LeadEngagement } from './lead-engagement.ts';
import { holdsMatch, type LeadScoring } from './lead-scoring.ts';
import type { Lead } from './lead.ts';

/** The recency part: how many days ago the lead came or was last heard from, and what that is worth. */
const freshness = [
  [3, 100],
  [7, 80],
  [14, 60],
  [30, 40],
  [90, 15],
] as const;

const percent = (value: number): number => Math.min(100, Math.max(0, value));

function recencyOf(lead: Lead, { touches }: LeadEngagement, now: number): number {
  const heard = [lead.createdAt, ...touches.filter(({ kind }) => kind !== 'outbound').map(({ date }) => date)];
  const days = (now - Math.max(...heard.map((at) => Date.parse(at ?? '') || 0))) / 86_400_000;
  return freshness.find(([most]) => days <= most)?.[1] ?? 0;
}

function bonusOf({ email = '', phone, attended, noShow }: Lead, { bonuses }: LeadScoring): number {
  const domain = email.split('@')[1];
  const earned = [
    domain && !isFreeMail(domain) && bonuses.workEmail,
    phone && bonuses.phone,
    attended && bonuses.attended,
    noShow && bonuses.noShow,
  ];
  return earned.reduce<number>((sum, points) => sum + (points || 0), 0);
}

/** The weighted mean of source, engagement and recency, plus the bonuses and the scored actions; from 0 to 100. */
export function scoreLead(lead: Lead, did: LeadEngagement, scoring: LeadScoring, now: number): { score: number; letter: string } {
  const { weights, points, sources, sourceDefault, actions, bands } = scoring;
  const came = String(lead.source ?? '').slice(0, 200);
  const source = sources.find(({ match }) => holdsMatch(came, match))?.score ?? sourceDefault;
  const engagement = percent(
    did.opens * points.open + did.clicks * points.click + did.replies * points.reply + did.meetings * points.meeting,
  );
  const weighted = source * weights.source + engagement * weights.engagement + recencyOf(lead, did, now) * weights.recency;
  const mean = weighted / (weights.source + weights.engagement + weights.recency || 1);
  const extra = actions.reduce(
    (sum, { id, points: each, repeat, cap }) => sum + each * Math.min(did.actionHits[id] ?? 0, repeat ? cap : 1),
    0,
  );
  const score = Math.round(percent(mean + bonusOf(lead, scoring) + extra));
  return { score, letter: Object.entries(bands).find(([, least]) => score >= least)?.[0] ?? 'F' };
}

export interface ScoringKinds {
  room: { readonly [kind: string]: string };
  /** The types of activity that score as a meeting already. */
  meetingTypes: string[];
}
export const leadScoring: Route<
  object,
  { ok: true; scoring: LeadScoring; defaults: LeadScoring; kinds: ScoringKinds; configured: boolean }
> = route('GET', '/api/lead-scoring');

/** Something that a scored action can key off, and how often this install has recorded it. */
export interface Signal {
  key: string;
  label: string;
  count: number;
}
export type Inventory = Record<'roomKinds' | 'activityTypes' | 'zoneSignals' | 'fields', Signal[]>;
export const leadSignals: Route<object, { ok: true; inventory: Inventory }> = route('GET', '/api/lead-scoring/signals');

export interface Move {
  name: string;
  before: number;
  beforeLetter: string;
  after: number;
  afterLetter: string;
  delta: number;
}
/** Compares these numbers with the saved ones over every lead. `rows` are the largest moves. */
export const previewScoring: Route<{ scoring: object }, { ok: true; total: number; moved: number; rows: Move[] }> = route(
  'POST',
  '/api/lead-scoring/preview',
);
/** With `reset` the built-in numbers apply again. */
export const saveScoring: Route<
  { scoring?: object | undefined; origin?: string | undefined; reset?: boolean | undefined },
  { ok: true; scoring: LeadScoring }
> = route('POST', '/api/lead-scoring');
