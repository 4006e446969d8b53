// Single records: sent to an address, and waiting here until the user adds or dismisses them.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { isTableName, newId } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { _shareProjectPayload } from '../../shared/payload.ts';
import { acceptItem, createShare, dismissShare, shareInbox, takeBackShares, type ReceivedShare } from '../../shared/received.ts';
import { plainAddress, typedAddress, type TransportRecord } from '../../shared/transport.ts';
import { connectWithSender } from '../connections.ts';
import { transport, type TransportKind } from '../door.ts';
import { needTransport, nowText } from '../rooms/delivery.ts';
import { accountNameOf, adopt, travelsAlone } from './adopt.ts';
import { _clearShareAlert, announce } from './feed.ts';

const fields = z.record(z.string(), z.unknown());

export async function _tombstoneShares(app: App, ids: string | readonly string[]): Promise<void> {
  for (const id of [ids].flat()) if (id) await app.store.put('shared_tombstone', { id, at: nowText(app) }).catch(() => {});
}

async function takeShare(record: TransportRecord, app: App): Promise<void> {
  const [{ store }, { id }] = [app, record];
  if (store.get('shared_tombstone', id) || store.text('shared_with_me', id) !== null) return;
  const about = {
    entityType: firstText(record, 'entityType'),
    entityId: firstText(record, 'entityId'),
    entityLabel: firstText(record, 'entityLabel'),
  };
  const sender = { fromEmail: plainAddress(record.fromEmail), fromName: firstText(record, 'fromName') };
  // The row comes last, for it tells that all of this was done.
  await announce(app, record, { actionType: 'record_shared', ...about, details: { shareId: id } });
  await store.put('shared_with_me', { id, ...about, ...sender, payload: fields.safeParse(record['payload']).data ?? {} });
  // Sent again, corrected or by mistake, before it was added.
  const { entityType, entityId } = about;
  const alike = entityId ? await store.find('shared_with_me', { entityType, entityId, fromEmail: sender.fromEmail }) : [];
  for (const earlier of alike) if (earlier.id !== id && !earlier.acceptedAt) await forget(app, earlier.id);
}

async function forget(app: App, id: string): Promise<void> {
  await _tombstoneShares(app, id);
  await app.store.remove('shared_with_me', id);
  await _clearShareAlert(app, id);
}

/** Only who shared a zone can take it back. Gives the number of zones removed. */
export async function _zoneUnshareInbound(record: TransportRecord, app: App): Promise<number> {
  const [{ store }, roomToken, from] = [app, firstText(record, 'roomToken'), plainAddress(record.fromEmail)];
  // It stays on the hub, and comes again when the ledger has forgotten it: the zone may have been shared anew since.
  if (!roomToken || store.get('shared_tombstone', record.id)) return 0;
  const zones = (await store.find('prospect_room', { roomToken })).filter(({ teamZone, sharedBy }) => teamZone && sharedBy === from);
  for (const { id } of zones) await store.remove('prospect_room', id);
  for (const { id, payload } of await store.find('shared_with_me', { entityType: 'zone', fromEmail: from }))
    if (payload?.['roomToken'] === roomToken) await forget(app, id);
  await _tombstoneShares(app, record.id);
  app.log(`[share] ${from || 'the owner'} stopped sharing a zone: ${zones.length} team zone(s) removed`);
  return zones.length;
}

export const receivedKinds: Record<string, TransportKind> = {
  shared_item: { take: takeShare },
  zone_unshare: { take: _zoneUnshareInbound },
};

function waiting({ store }: App): ReceivedShare[] {
  const rows = store.findLite('shared_with_me', [
    'entityType',
    'entityId',
    'entityLabel',
    'fromEmail',
    'fromName',
    'createdAt',
    'acceptedAt',
  ]);
  return (rows as ReceivedShare[]).filter(({ acceptedAt }) => !acceptedAt).reverse();
}

export const answerReceived: Answered[] = [
  answer(
    createShare,
    z.object({
      toEmail: z.string().transform(typedAddress),
      entityType: z.string(),
      entityId: z.string().default(''),
      entityLabel: z.string().default(''),
      payload: fields.nullable().default(null),
    }),
    async (item, app) => {
      const { toEmail, entityType, entityId } = item;
      if (!isFullAddress(toEmail)) throw new Refusal('Enter a whole email address.');
      if (!travelsAlone(app, entityType)) throw new Refusal('Records of that kind can’t be shared.');
      const record = item.payload ?? (isTableName(entityType) ? app.store.get(entityType, entityId) : null);
      if (!record) throw new Refusal('That record is not on file any more.');
      // What the user's own side thinks of an account or a person stays here, as in a shared account.
      const projected = _shareProjectPayload(entityType, app.use(recordSync).forOthers(entityType, { ...record }));
      const payload = { ...projected, ...accountNameOf(app, entityType, { ...record }) };
      needTransport(app);
      try {
        const id = newId('Share-', 12);
        return { ok: true, id, ...(await app.use(transport).shareHubPush({ ...item, payload, kind: 'shared_item', id })) };
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
    },
  ),
  answer(takeBackShares, { ids: z.array(z.string()) }, async ({ ids }, { store }) => {
    const held = (await store.find('e2e_outbox')).filter(({ record }) => record.kind === 'shared_item' && ids.includes(record.id));
    for (const { id } of held) await store.remove('e2e_outbox', id);
    return { ok: true, removed: held.length };
  }),
  answer(shareInbox, {}, async (_, app) => {
    const trouble = await app.use(transport).takeIn({ fresh: true }).catch(reasonOf);
    return { ok: true, items: waiting(app), ...(trouble && { trouble }) };
  }),
  answer(acceptItem, { id: z.string() }, async ({ id }, app) => {
    const share = app.store.get('shared_with_me', id);
    if (!share || share.acceptedAt) throw new Refusal('That share is not waiting any more.');
    // Claimed first, so that two presses make one record.
    await app.store.patch('shared_with_me', id, { acceptedAt: nowText(app) });
    const own = await inUsualMode(() => adopt(app, share.entityType, share.payload ?? {}, share.fromEmail)).catch(
      async (error: unknown) => {
        await app.store.patch('shared_with_me', id, { acceptedAt: undefined });
        throw error;
      },
    );
    await _tombstoneShares(app, id);
    await _clearShareAlert(app, id);
    await connectWithSender(app, share.fromEmail, share.fromName);
    const { id: entityId, createdNew, corrected } = own;
    return { ok: true, createdNew, corrected, entityType: share.entityType, entityId };
  }),
  answer(
    dismissShare,
    { id: z.string().optional(), all: z.boolean().optional(), ids: z.array(z.string()).optional() },
    async ({ id, all, ids }, app) => {
      const dismissed = waiting(app).filter((share) => (all ? (ids?.includes(share.id) ?? true) : share.id === id));
      for (const share of dismissed) await forget(app, share.id);
      return { ok: true, removed: dismissed.length };
    },
  ),
];
