import type { App } from '#core/server/app.ts';
import { isProposal, type Proposal } from '../shared/proposal.ts';

export const nowOf = (app: App): string => new Date(app.now()).toISOString();

/** A row of the queue's table as it stands now. */
export function stored({ store }: App, id: string): Partial<Proposal> | null {
  return store.get('automation_pending', id);
}

export function proposalOf({ store }: App, id: string): Proposal | null {
  const row = store.get('automation_pending', id);
  return isProposal(row) ? row : null;
}

export async function change({ store }: App, id: string, fields: Partial<Proposal>): Promise<void> {
  await store.patch('automation_pending', id, fields, { actor: 'system' });
}
