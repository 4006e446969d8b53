import type { AccountSummary } from '#ai/agents/shared/runs.ts';
import type { Need } from '../../shared/needs.ts';

/** What the card was last drawn with. */
export const shown: { items: readonly Need[]; agents: AccountSummary | undefined } = { items: [], agents: undefined };
