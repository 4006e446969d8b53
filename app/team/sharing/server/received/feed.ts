// The Shared Activity feed, and the light that it turns on.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered, service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { resolveNotifyState } from '#frame/security/shared/notify-state.ts';
import {
  clearFeed,
  markRead,
  newVersion,
  sharedFeed,
  shareStatus,
  unreadUpdates,
  type Alert,
  type FeedRow,
  type SharedUpdate,
} from '../../shared/received.ts';
import { _transportActive } from '../../shared/transport-settings.ts';
import { plainAddress, type TransportRecord } from '../../shared/transport.ts';

const mostShown = 300;

/** A newer version of the app, once the desktop has found one; it lights the red signal. */
export const appUpdate: Service<{ available: boolean; version: string }> = service('news of an update');

const _SU_CATEGORY: ReadonlyMap<string, [label: string, color: string]> = new Map([
  ['record_shared', ['Record shared', '#06b6d4']],
  ['account_shared', ['Account shared', '#4f46e5']],
  ['account_updated', ['Account updated', '#4f46e5']],
  ['share_accepted', ['Accepted', '#16a34a']],
  ['share_declined', ['Declined', '#dc2626']],
  ['share_ended', ['No longer shared', '#dc2626']],
  ['access_requested', ['Access requested', '#d97706']],
  ['connect_requested', ['Asks to chat with you', '#d97706']],
  ['email_send_shared', ['Email shared', '#64748b']],
]);
const machinery = new Set(['transport_test', 'usage_report', 'usage', 'register', 'signup', 'pubkey', 'ack', 'heartbeat', 'presence']);

/** Whether it is a real share, and neither a test nor telemetry. */
export function _isNotifiableShare(record: Fields | null | undefined): boolean {
  if (!record || machinery.has(firstText(record, 'kind').toLowerCase())) return false;
  const { entityType, entityLabel, roomId, room, nodes } = record;
  return Boolean(entityType || entityLabel || roomId || room || (Array.isArray(nodes) && nodes.length));
}

function _suHumanizeType(type: string): string {
  const words = type.replace(/[_-]+/g, ' ').trim() || 'activity';
  return words.charAt(0).toUpperCase() + words.slice(1);
}

export function _suExtractMessage({ details, message = '' }: SharedUpdate): string {
  if (typeof details !== 'object' || !details) return details || message;
  const [said, field, sequence] = [firstText(details, 'message', 'text'), firstText(details, 'field'), firstText(details, 'sequenceName')];
  if (said) return said;
  if (field && details['newValue'] !== undefined) return `${field} → ${String(details['newValue'])}`;
  return sequence ? `Sequence: ${sequence}` : message;
}

export function _normSharedUpdate(row: SharedUpdate): FeedRow {
  const { id, entityType = '', entityId = '', entityLabel = '', createdAt = '' } = row;
  const actionType = firstText(row, 'actionType', 'action');
  const [category, color] = _SU_CATEGORY.get(actionType) ?? [_suHumanizeType(actionType), '#64748b'];
  const ownerName = firstText(row, 'ownerName', 'owner', 'ownerEmail') || 'Someone';
  const told = { message: _suExtractMessage(row), read: Boolean(row.read), createdAt };
  return { id, ownerName, actionType, category, categoryKey: actionType || 'activity', color, entityType, entityId, entityLabel, ...told };
}

export async function createSharedUpdate(app: App, alert: Alert, id: string = `su_${app.now()}_${newId('', 3)}`): Promise<string> {
  await app.store.put('shared_update', { ...alert, id, read: false, createdAt: new Date(app.now()).toISOString() });
  return id;
}

/** Tells of a record that arrived, in its sender's name; once, however often it is taken in. */
export async function announce(app: App, record: TransportRecord, alert: Alert): Promise<void> {
  const id = `su_${record.id}`;
  if (!_isNotifiableShare(record) || app.store.text('shared_update', id) !== null) return;
  await createSharedUpdate(app, { ownerEmail: plainAddress(record.fromEmail), ownerName: firstText(record, 'fromName'), ...alert }, id);
}

async function removeAll({ store }: App, rows: readonly { id: string }[]): Promise<number> {
  for (const { id } of rows) {
    await store.remove('shared_update', id).catch(() => {});
    await pause();
  }
  return rows.length;
}

async function alertsOf({ store }: App, key: 'shareId' | 'nodeId', id: string): Promise<SharedUpdate[]> {
  return (await store.find('shared_update')).filter(({ details }) => typeof details === 'object' && details?.[key] === id);
}

export async function _clearShareAlert(app: App, shareId: string): Promise<number> {
  return removeAll(app, await alertsOf(app, 'shareId', shareId));
}

/** The feed says of an item what it says now; nothing of one that was taken out. */
export async function retellItem(app: App, nodeId: string, message?: string): Promise<void> {
  const told = await alertsOf(app, 'nodeId', nodeId);
  if (message === undefined) await removeAll(app, told);
  else for (const { id, details } of told) await app.store.patch('shared_update', id, { details: { ...(details as Fields), message } });
}

function unread({ store }: App): { id: string; createdAt: string }[] {
  return store
    .findLite('shared_update', ['read', 'createdAt'])
    .flatMap(({ id, read, createdAt }) => (read ? [] : [{ id, createdAt: String(createdAt ?? '') }]));
}

export const answerFeed: Answered[] = [
  answer(shareStatus, {}, (_, app) => {
    const [config, waiting] = [app.loadConfig(), unread(app)];
    const latestShareAt = waiting.reduce((latest, { createdAt }) => (createdAt > latest ? createdAt : latest), '');
    const light = resolveNotifyState({ latestShareAt, unread: waiting.length, appUpdate: app.use(appUpdate) }, config);
    return { ok: true, ...light, latestShareAt, enabled: _transportActive(config), hasAny: app.store.count('shared_room') > 0 };
  }),
  answer(newVersion, { version: z.string().max(40) }, ({ version }, app) => {
    Object.assign(app.use(appUpdate), { available: true, version });
    app.broadcast({ type: 'new_version' });
    return { ok: true };
  }),
  answer(markRead, { seenAt: z.string().default('') }, async ({ seenAt }, app) => {
    if (seenAt) await app.saveConfig({ lastSeenShareAt: seenAt });
    for (const { id, createdAt } of unread(app)) {
      if (createdAt <= seenAt) await app.store.patch('shared_update', id, { read: true });
      await pause();
    }
    return { ok: true };
  }),
  answer(unreadUpdates, {}, (_, app) => ({ ok: true, unread: unread(app).length })),
  answer(sharedFeed, {}, async (_, { store }) => {
    const rows = (await store.find('shared_update')).map(_normSharedUpdate).reverse();
    return { ok: true, updates: rows.sort((a, b) => b.createdAt.localeCompare(a.createdAt)).slice(0, mostShown) };
  }),
  answer(clearFeed, {}, async (_, app) => {
    await removeAll(app, app.store.findLite('shared_update', []));
    for (const item of await app.store.find('shared_with_me'))
      if (!_isNotifiableShare({ ...item })) await app.store.remove('shared_with_me', item.id);
    return { ok: true };
  }),
];
