import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName } from '#core/shared/records.ts';

/** The records that a summary of a thread draws on, and so must know to be shareable or not. */
const _SHARE_STAMPABLE: ReadonlySet<string> = new Set(['note', 'activity']);

export async function _shareStampOrigin(app: App, entityType: string, originId: string, roomId: string, on: boolean): Promise<void> {
  if (!_SHARE_STAMPABLE.has(entityType) || !originId || !roomId) return;
  try {
    const record = app.store.get(tableName(entityType), originId);
    const rooms = Array.isArray(record?.['sharedRoomIds']) ? record['sharedRoomIds'].map(String) : [];
    if (!record || rooms.includes(roomId) === on) return;
    const sharedRoomIds = on ? [...rooms, roomId] : rooms.filter((id) => id !== roomId);
    await app.store.patch(tableName(entityType), originId, { sharedRoomIds, sharedToRoom: sharedRoomIds.length > 0 }, { actor: 'system' });
  } catch (error) {
    app.log(`[share] ${entityType} ${originId} was not marked as shared: ${reasonOf(error)}`);
  }
}
