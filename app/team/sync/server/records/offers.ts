// The accounts that colleagues offer, and whom this user follows.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Refused } from '#core/shared/route.ts';
import { customTypes } from '#book/records/server/door.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import type { Hold } from '../../shared/record-sync.ts';
import { _rsMemberLabel } from '../../shared/people.ts';
import type { Offers, OfferSettled } from '../../shared/routes.ts';
import { teamJournal } from '../door.ts';
import { _rsMembers, _syncLog } from '../members.ts';
import { _rsCfg, isFollowed, isInstallId } from '../view.ts';
import { _rsApply } from './apply.ts';
import { typeAndId } from './clocks.ts';
import { readChange } from './incoming.ts';
import { recordCycles } from './services.ts';

const mostFollowed = 200;

export async function _rsOffers(app: App): Promise<Offers> {
  const view = app.use(_rsCfg)();
  const members = await _rsMembers(app);
  const held = Map.groupBy(app.store.findLite('rec_hold', ['root']), ({ root }) => root);
  const all = app.store
    .getAll('rec_offer')
    .filter(({ status }) => status !== 'accepted')
    .map(({ id, type, rid, label, status, from, lastAt, at }) => ({
      root: id,
      type,
      rid,
      label: label || `${singularLabel(type, app.use(customTypes).all().get(type))} ${rid.slice(0, 8)}`,
      status,
      from: { installId: from, label: _rsMemberLabel(members, from), followed: isFollowed(view, from) },
      count: held.get(id)?.length ?? 0,
      at: lastAt || at,
    }))
    .toSorted((a, b) => b.at.localeCompare(a.at));
  return {
    ok: true,
    offers: all.filter(({ status }) => status === 'offered'),
    ignored: all.filter(({ status }) => status === 'ignored'),
    follows: view.follows ?? null,
    hub: view.hub,
    members: members.filter(({ me }) => !me),
  };
}

/** A held change leaves its hold whether or not it could be applied. */
async function release(app: App, holds: readonly Hold[], offeredBy: string): Promise<number> {
  const view = app.use(_rsCfg)();
  let applied = 0;
  for (const { id, ev, from } of holds) {
    await pause();
    const change = readChange(JSON.parse(ev || 'null'));
    if (change && (await _rsApply(app, change, from || offeredBy, view))) applied += 1;
    await app.store.remove('rec_hold', id);
  }
  return applied;
}

export async function _rsOfferAct(app: App, root: string, action: string, follow = false): Promise<OfferSettled | Refused> {
  const { store } = app;
  const offer = store.get('rec_offer', root);
  const now = new Date(app.now()).toISOString();
  if (!offer) return { ok: false, error: 'no such offer' };
  // What colleagues did there meanwhile was let go by.
  if (offer.status === 'ignored' && (action === 'restore' || action === 'accept')) await readAgain(app, 'a parked account is wanted');
  if (action === 'ignore' || action === 'restore') {
    const status = action === 'ignore' ? 'ignored' : 'offered';
    await store.put('rec_offer', { ...offer, status, ignoredAt: action === 'ignore' ? now : undefined });
    return { ok: true, status };
  }
  if (action !== 'accept') return { ok: false, error: 'action must be accept, ignore or restore' };

  // Accepted first: what comes in the meantime must not be held any more.
  await store.put('rec_offer', { ...offer, status: 'accepted', acceptedAt: now });
  const holds = (await store.find('rec_hold', { root })).toSorted((a, b) => a.t - b.t);
  const ids = new Set([offer.rid, ...holds.map(({ rk }) => typeAndId(rk)[1])]);
  let applied = await release(app, holds, offer.from);
  const links = (await store.find('rec_hold', { root: '' })).filter(({ a = '', b = '' }) => ids.has(a) || ids.has(b));
  applied += await release(app, links, offer.from);
  const sender = _rsMemberLabel(await _rsMembers(app), offer.from);
  await _syncLog(app, 'offer', `Accepted ${offer.label || root} from ${sender} · ${applied} records`, { root });
  const followed = follow && offer.from ? await _rsFollowSet(app, { add: [offer.from] }) : undefined;
  return { ok: true, status: 'accepted', applied, followed: followed ?? null };
}

/** Sets whom the user follows, or adds some; gives the new list, and nothing for everyone. */
export async function _rsFollowSet(app: App, change: { list: unknown } | { add: readonly string[] }): Promise<string[] | undefined> {
  const before = app.use(_rsCfg)().follows;
  let after: string[] | undefined;
  if ('add' in change) after = before && [...new Set([...before, ...change.add.filter(isInstallId)])];
  else if (change.list && change.list !== 'all' && change.list !== 'everyone')
    after = Array.isArray(change.list) ? [...new Set(change.list.filter(isInstallId))].slice(0, mostFollowed) : [];
  await app.saveConfig(({ recSync }) => ({ recSync: { ...recSync, follows: after } }));
  const isWider = before && (!after || after.some((id) => !before.includes(id)));
  if (isWider && app.use(_rsCfg)().enabled) await readAgain(app, 'following widened');
  return after;
}

/** What was not taken in before, as from a newly followed colleague, still stands in the streams; what is here already changes nothing. */
async function readAgain(app: App, reason: string): Promise<void> {
  const at = new Date(app.now()).toISOString();
  for (const id of ['recsync_cursor', 'corp_cursor']) await app.store.put('sync_state', { id, key: '', at, reason });
  app.after('the records of a followed colleague', 1000, () => app.use(recordCycles)._rsPullCycle());
  app.after('the news of a followed colleague', 2500, () => app.use(teamJournal)._tsCorpCycle());
}
