// Where the cloud was put back from a backup, the team's stream lacks what was sent since that was written.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _tsEncrypt } from '#team/organization/server/door.ts';
import type { Stop } from '../../shared/streams.ts';
import { teamRelay } from '../relay.ts';
import { _rsCfg } from '../view.ts';
import { _rsSnapshot } from './snapshot.ts';

const hour = 3_600_000;
/** No backup that is put back is older. */
const tellAgainMs = 30 * 24 * hour;

/** Tells the team again whom nobody may write to, and what was done on its accounts lately. What it still has is not kept twice. */
async function tellAgain(app: App): Promise<void> {
  const { store, use } = app;
  const { key } = use(_rsCfg)();
  for (const { id, status, t, allowedAt } of await store.find('org_stop')) {
    if (allowedAt) continue;
    const stop: Stop = { status, t };
    await use(teamRelay).ask('Tell your organization whom nobody may write to', 'orgStopSet', { k: id, v: _tsEncrypt(stop, key) });
  }
  const since = new Date(app.now() - tellAgainMs).toISOString();
  store.ensureTable('journal');
  const told = store.rawAll<{ id: string }>(`SELECT id FROM journal WHERE ${indexedValue('pushedAt')} BETWEEN ? AND '9'`, [since]);
  await eachInSteps(told, ({ id }) => void store.patch('journal', id, { pushedAt: '' }));
}

/** Looks once an hour whether the last change that this install sent is still there, and sends everything again where it is not. */
export function makeSendLost(app: App): () => Promise<void> {
  const { store, use } = app;
  let askedAt = -Infinity;
  return async () => {
    const { key: id, ...pushed } = store.get('sync_state', 'recsync_push') ?? { id: 'recsync_push', at: '' };
    if (!id || Math.abs(app.now() - askedAt) < hour) return;
    try {
      const purpose = 'See whether your organization still has your last change';
      const { holds } = await use(teamRelay).ask<{ holds: boolean }>(purpose, 'orgHolds', { stream: 'records', id });
      if (!holds) {
        app.log('[recsync] the service lacks what was sent last, so everything goes to the team again');
        await tellAgain(app);
        await _rsSnapshot(app);
        await store.put('sync_state', pushed);
      }
      askedAt = app.now();
    } catch (error) {
      app.log(`[recsync] whether the service still has what was sent is unknown: ${reasonOf(error)}`);
    }
  };
}
