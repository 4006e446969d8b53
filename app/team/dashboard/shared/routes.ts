import { route, type Route } from '#core/shared/route.ts';
import type { CallRow } from './calls.ts';
import type { Weights } from './forecast.ts';
import type { Panel } from './panels.ts';
import type { Metric, RepRow, TeamMember } from './reps.ts';
import type { RangeAsked } from './windows.ts';

export interface MonthPoint {
  /** `YYYY-MM` */
  month: string;
  amount: number;
  count: number;
}
export interface ManagerAnswer {
  ok: true;
  rangeLabel: string;
  /** Whether this install belongs to an organization, and gathers its journal. */
  paired: boolean;
  /** The organization's hub is another computer, and the user may make it this one. */
  mayClaimHub: boolean;
  /** Whether the manager has said who is on the team. */
  hasRoster: boolean;
  reps: RepRow[];
  calls: CallRow[];
  /** Closed-won of the last twelve months, and that of each rep who has deals. */
  months: MonthPoint[];
  monthsOf: { [rep: string]: MonthPoint[] };
}
export const managerNumbers: Route<RangeAsked, ManagerAnswer> = route('GET', '/api/teamsync/manager');

export interface View extends RangeAsked {
  rep?: string | undefined;
  metric?: string | undefined;
}
export interface WinLossRow {
  label: string;
  won: number | null;
  lost: number | null;
  unit: string;
}
export interface ActivityAnswer {
  ok: true;
  metric: Metric;
  windowLabel: string;
  bars: { name: string; value: number }[];
  winLoss: WinLossRow[];
  panel: Panel;
}
export const teamActivity: Route<View, ActivityAnswer> = route('GET', '/api/teamsync/activity');

export interface AiRead {
  id?: string;
  /** The view that it is of. */
  scope?: string;
  v?: number;
  headline?: string;
  evaluation?: string;
  highlights?: string[];
  nextSteps?: string[];
  keyAccounts?: { account: string; companyId?: string; status: string }[];
  label?: string;
  runAt?: string;
  runAtMs?: number;
  generatedAt?: string;
  sources?: number;
  model?: string;
  stored?: boolean;
  metric?: string;
  metricLabel?: string;
  rep?: string;
  since?: string;
  until?: string;
  windowLabel?: string;
  /** The lines that it read, with what is known of a deal's making beside each. */
  evidence?: { line: string; fact?: string }[];
}
export type AiAnswer = ({ ok: true } & AiRead) | { ok: true; empty: true; windowLabel: string };
/** Has an AI evaluate one view of the team's work, and keeps what it says. */
export const aiSummary: Route<View, AiAnswer> = route('POST', '/api/teamsync/ai-summary');
export type PastRead = Pick<AiRead, 'runAt' | 'label' | 'sources' | 'model'> & { id: string };
/** The earlier reads of a view, or one of them by its id. */
export const aiReads: Route<View & { id?: string }, { ok: true; reads?: PastRead[]; read?: AiRead }> = route(
  'GET',
  '/api/teamsync/ai-reads',
);

export interface RosterChange {
  email?: string;
  name?: string;
  aliases?: string[];
  source?: string;
  /** Takes somebody off. */
  remove?: string;
}
export const changeRoster: Route<RosterChange, { ok: true }> = route('POST', '/api/teamsync/roster');
export interface Suggested {
  name: string;
  email: string;
  /** Where they are known from. */
  from: string;
}
export interface Roster {
  members: TeamMember[];
  suggested: Suggested[];
}
export const readRoster: Route<object, { ok: true } & Roster> = route('GET', '/api/teamsync/roster');

export interface QbrRow {
  oppId: string;
  companyId: string;
  company: string;
  name: string;
  rep: string;
  stage: string;
  amount: number;
  closeDate: string;
  nextSteps: string;
  risks: string;
  champion: string;
  decisionProcess: string;
}
export interface QbrSummary {
  deals: number;
  amount: number;
  weighted: number;
  /** Deals without a next step. */
  blank: number;
  /** Open deals that the forecast counts as well, though only a colleague's journal tells of them. */
  elsewhere?: number | undefined;
}
export interface QbrAnswer {
  ok: true;
  rows: QbrRow[];
  summary: QbrSummary;
  /** Who has open deals. */
  reps: string[];
}
export const qbr: Route<{ rep?: string }, QbrAnswer> = route('GET', '/api/teamsync/qbr');
export type Drafted = Record<string, string>;
export const draftQbr: Route<{ oppId: string }, { ok: true; drafted: Drafted; note?: string }> = route('POST', '/api/teamsync/qbr/draft');
export const applyQbr: Route<{ oppId: string; fields: Drafted }, { ok: true; wrote: string[]; refused: string[] }> = route(
  'POST',
  '/api/teamsync/qbr/apply',
);
/** Answers with the document itself. */
export const printQbr: Route<{ rows: QbrRow[]; summary: QbrSummary; rep: string }, Blob> = route('POST', '/api/teamsync/qbr/pdf');

export interface StageRow {
  stage: string;
  count: number;
  weight: number;
  amount: number;
  weighted: number;
}
export interface ForecastRep {
  name: string;
  /** Anything of theirs is on file here or in the team's journal. */
  synced: boolean;
  /** One figure a quarter. */
  targets: number[];
  actual: number[];
  /** Open deals at the weight of their stage, by the quarter in which they are to close. */
  weighted: number[];
}
export interface ForecastAnswer {
  ok: true;
  fy: number;
  /** The month in which it begins, from 1. */
  startMonth: number;
  /** Which of the four is now. */
  quarter: number;
  metric: Metric;
  stages: StageRow[];
  reps: ForecastRep[];
  /** How the year before ended, while the first quarter runs; only where it had targets. */
  before?: { fy: number; reps: ForecastRep[] };
  weights: Weights;
}
export const forecast: Route<object, ForecastAnswer> = route('GET', '/api/teamsync/forecast');
/** What is absent stays as it is, also a name or a stage. */
export interface Targets {
  /** The current one when absent. */
  fy?: number | undefined;
  /** The month in which the fiscal year begins from now on. */
  startMonth?: number | undefined;
  /** As they were typed, by name. */
  targets: Record<string, string[]>;
  weights: Weights;
  metric?: string | undefined;
}
export const saveTargets: Route<Targets, { ok: true }> = route('POST', '/api/teamsync/targets');
