// A book that was restored from a backup lacks what was done since on its connected zones; the others on them still have it.
import type { App } from '#core/server/app.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { SignedChange } from '../shared/change.ts';
import type { NetZone } from '../shared/net-zone.ts';
import { applyOp } from './changes.ts';
import { _netZone, type Engine } from './engine.ts';
import { hashOp, signOp } from './ledger.ts';
import { audience, type Me } from './people.ts';
import type { Judge } from './vetting.ts';

/** Asks once after each restore. */
export async function catchUp(app: App): Promise<void> {
  const { store } = app;
  const engine = app.use(_netZone);
  const isBehind = ({ status, caughtUpWith = 0 }: NetZone): boolean => status === 'live' && caughtUpWith < store.restoredAt;
  if (!store.restoredAt) return;
  for (const { id } of (await store.find('net_zone')).filter(isBehind))
    await engine.inTurn(id, async (zone, { me }) => {
      if (!zone || !isBehind(zone)) return;
      const asked = zone.role === 'owner' ? audience(zone, me.email) : [zone.owner.email];
      for (const address of asked) await engine.send(zone, address, 'netzone_need', { need: {}, whole: true });
      await engine.save({ ...zone, caughtUpWith: store.restoredAt });
    });
}

/**
 * Puts the changes that this computer signed, and has forgotten, back into its chain. What it signed since bears their numbers,
 * and was refused by whoever has them: that follows them now, signed anew, and is to be sent `again`.
 */
export function takeOwnBack(
  zone: NetZone,
  given: readonly SignedChange[],
  { me, verifies }: Judge,
  key: string,
): { rows: Act[]; again: SignedChange[] } {
  const isOwn = ({ author }: SignedChange): boolean => author.email === me.email && author.installId === me.installId;
  const bySeq = (a: SignedChange, b: SignedChange): number => a.seq - b.seq;
  const known = given.filter((change) => isOwn(change) && change.zoneId === zone.id && (zone.log[change.opId] || verifies(change, me.pub)));
  const forgotten = known.filter(({ opId }) => !zone.log[opId]).sort(bySeq);
  const [first, last] = [forgotten[0], known.toSorted(bySeq).at(-1)];
  if (!first || !last) return { rows: [], again: [] };
  const since = Object.values(zone.log)
    .filter((change) => isOwn(change) && change.seq >= first.seq && !known.some(({ opId }) => opId === change.opId))
    .sort(bySeq);
  const rows = forgotten.flatMap((change) => applyOp(zone, change) ?? []);
  zone.chain = { seq: last.seq, head: hashOp(last) };
  for (const change of since) zone.chain = signOp(change, key, zone.chain, zone.id, me);
  return { rows, again: since };
}

export async function sendAgain({ send }: Engine, zone: NetZone, me: Me, changes: readonly SignedChange[]): Promise<void> {
  for (const op of changes) for (const address of audience(zone, me.email)) await send(zone, address, 'netzone_op', { op });
}
