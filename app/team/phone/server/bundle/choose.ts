import { deals } from '#book/deals/server/door.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AccountChoice } from '../../shared/devices.ts';

const mostAccounts = 200;

export function _devOppClosed(deal: object): boolean {
  return isClosed({ stage: firstText(deal, 'stage', 'status') });
}

export async function _deviceTopAccountIds({ store }: App, asked?: number): Promise<string[]> {
  const most = Math.min(mostAccounts, Math.max(1, Math.trunc(asked ?? 0) || 50));
  const stamps = ['updatedAt', 'lastActivityAt', 'createdAt'];
  const newest: { id: string; at: number }[] = [];
  await eachInSteps(await store.findLiteSoon('company', stamps), (row) => {
    const at = Date.parse(firstText(row, ...stamps)) || 0;
    newest.splice(newest.findLastIndex((kept) => kept.at >= at) + 1, 0, { id: row.id, at });
    newest.length = Math.min(newest.length, most);
  });
  return newest.map(({ id }) => id);
}

/** The accounts of the user's own open deals; a colleague's are none of theirs. */
export async function _deviceOpenOppAccountIds({ store, use }: App): Promise<string[]> {
  const ids = new Set<string>();
  const isOwn = await use(deals).ownDeals();
  const fields = ['stage', 'status', 'companyId', 'entityType', 'entityId', 'owner', 'syncedFromInstall'] as const;
  await eachInSteps(await store.findLiteSoon('opportunity', fields), (deal) => {
    const id = deal.companyId || (deal.entityType === 'company' && deal.entityId);
    if (id && !_devOppClosed(deal) && isOwn(deal)) ids.add(String(id));
    return ids.size < mostAccounts;
  });
  return [...ids];
}

export async function chosenAccounts(app: App, { ids, myDeals, n }: AccountChoice): Promise<string[]> {
  return ids ?? (myDeals ? _deviceOpenOppAccountIds(app) : _deviceTopAccountIds(app, n));
}
