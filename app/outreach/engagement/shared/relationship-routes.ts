import { route, type Route } from '#core/shared/route.ts';
import type { Depth, Letter, Power } from './ratings.ts';

/** How the user stands with one person of an account. */
export interface PersonStanding {
  id: string;
  name: string;
  title: string;
  /** The letter of their decision power, and what it stands for. */
  power: Letter;
  powerLabel: string;
  /** What that power is worth while they are engaged as they are. */
  effPower: Letter;
  /** They wrote back, met or talked, or the user's notes tell of them. */
  engaged: boolean;
  /** Why they count as engaged or not. */
  evidence: string;
  engagement: string;
  /** When the user and they last wrote, talked or met; empty for never. */
  lastAt: string;
  /** How the notes about them sound; empty without any that says so. */
  toneLabel: string;
}
export interface AccountStanding {
  ok: true;
  rating: Letter;
  /** One sentence on the rating. */
  reason: string;
  /** They used to answer, and have not for long. */
  ghosted: boolean;
  metrics: { engagedCount: number; contactCount: number };
  /** That of the most powerful person who is engaged, else of any. */
  power: Pick<Power, 'letter' | 'label'>;
  depth: Depth;
  perContact: PersonStanding[];
}
interface Account {
  companyId: string;
  name?: string;
}
export const companyRelationship: Route<Account, AccountStanding> = route('GET', '/api/company-relationship');

export interface DealRating {
  id: string;
  name: string;
  grade: string;
  /** From 0 to 100. */
  score: number;
}
export const companyDealRatings: Route<Account, { ok: true; deals: DealRating[] }> = route('GET', '/api/company-deal-ratings');
