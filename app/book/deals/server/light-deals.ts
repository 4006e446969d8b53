import type { Store } from '#core/server/store.ts';
import type { Opportunity } from '../shared/opportunity.ts';

const fields = [
  'name',
  'company',
  'companyId',
  'partnerId',
  'partnerName',
  'contactId',
  'stage',
  'stageEnteredAt',
  'closedDay',
  'amount',
  'closeDate',
  'createdAt',
  'owner',
  'syncedFromInstall',
] as const;
export type LightDeal = Readonly<Pick<Opportunity, 'id' | (typeof fields)[number]>>;

/**
 * Every deal with the few fields that passes over the whole book need: they all share one kept copy. What an AI proposed is none
 * until the user says so.
 */
export async function lightDeals(store: Store): Promise<readonly LightDeal[]> {
  const rows = await store.findLiteSoon('opportunity', [...fields, '_pendingConfirm']);
  const deals = rows.some(({ _pendingConfirm }) => _pendingConfirm) ? rows.filter(({ _pendingConfirm }) => !_pendingConfirm) : rows;
  return deals as readonly object[] as readonly LightDeal[];
}
