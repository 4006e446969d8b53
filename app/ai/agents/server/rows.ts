import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isWaitingDraft } from '#day/briefs/shared/send-draft.ts';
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

/** A mail that was let go must not turn up among the drafts that are ready to send. */
export async function dropDraft({ store }: App, { action }: Partial<Proposal>): Promise<void> {
  const draft = store.get('email_send', action?.draftId ?? '');
  if (draft && isWaitingDraft(draft) && draft.kind !== 'user_draft')
    await store.patch('email_send', draft.id, { status: 'discarded' }, { actor: 'system' });
}

export async function change({ store }: App, id: string, fields: Partial<Proposal>): Promise<void> {
  await store.patch('automation_pending', id, fields, { actor: 'system' });
}

/** Beside the user's own types: those whose records a proposal can't outlive. */
const recordTypes: ReadonlySet<string> = new Set(
  'company contact opportunity lead partner sequence followup marketing_event showing_day buyer_need brand_deal content_piece'.split(' '),
);

/** A record that can't be read is not gone. */
export function lostItsRecord(app: App, { entityType, entityId }: Proposal): boolean {
  try {
    const isKnown = recordTypes.has(entityType) || app.use(customTypes).all().has(entityType);
    return isKnown && entityId !== '' && isTableName(entityType) && app.store.text(entityType, entityId) === null;
  } catch {
    return false;
  }
}
