import { service, type Service } from '#core/server/feature.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';

export { _compKnownIndex } from './known.ts';

/** What to say, to ask and to know against one competitor, on the deal that faces it. */
export interface BattleCard extends Record<
  'objections' | 'objectionHandling' | 'trapQuestions' | 'whyWeWin' | 'whyWeLose' | 'weaknesses' | 'strengths',
  string
> {
  type: string;
  id: string;
  name: string;
  dealName: string;
  dealsWon: number;
  dealsLost: number;
  winRate?: number;
}
/** `app.use(battlecards)()` reads the competitors once, and gives the cards for one list of deals after the other. */
export const battlecards: Service<() => (deals: readonly Pick<Opportunity, 'id'>[]) => BattleCard[]> = service('battlecards');
