import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';
import type { Weights } from '../shared/forecast.ts';
import type { AiAnswer, AiRead } from '../shared/routes.ts';
import type { Scorecard } from '../shared/scorecard.ts';

/** The day on which the user's fiscal year begins. */
export const _tsFiscalStart: Service<() => FiscalStart> = service('the start of the fiscal year');

/** How much of an open deal a forecast counts, as the manager has set it. */
export const stageWeights: Service<() => Weights> = service('the stage weights of the forecast');

/** What keeps the AI reads of a manager's zone current; the runner that plans and runs them is the zones' own. */
export interface ReadsParts {
  /** Every category that is always read. */
  seed: readonly string[];
  /** `why` tells the user why not. */
  enabled(): { on: boolean; why: string };
  readsAll(): AiRead[];
  fiscalStart(): FiscalStart;
  /** Whether anything that a read counts is newer than a moment, in milliseconds. */
  changedSince(after: number): Promise<boolean>;
  /** Whether a deal closed after it. */
  closedSince(after: number): Promise<boolean>;
  runRead(view: { metric: string; rep: string; range: string }): Promise<AiAnswer | Refused>;
  log(line: string): void;
}
export const readsParts: Service<ReadsParts> = service('the upkeep of AI reads');

/** What the user goes by as the owner of a deal, in lower case. */
export const ownNames: Service<() => string[]> = service('the names of the user');

/** Tells whoever else is on the user's team, by their name, their address or another spelling. */
export const othersOnTeam: Service<() => (called: string) => boolean> = service('the others on the team');

/** How many calls the user has made since a time, in milliseconds. */
export const callsMade: Service<(since: number) => Promise<number>> = service('the calls that the user made');

/** The user's own numbers of this quarter, with the points that they are worth. */
export const computeScorecard: Service<() => Promise<Scorecard>> = service('the scorecard');
