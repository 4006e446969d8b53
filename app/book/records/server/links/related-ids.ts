import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { relatedIds } from '../../shared/related-ids.ts';
import { rows } from '../door.ts';
import { recordType } from '../record-type.ts';

const shared = tableName('shared_room');
const namedIn = ['rootType', 'rootOriginId', 'partnerCompanyId'] as const;

/** A shared account holds its root record and what came through it. */
async function inSharedAccount({ store, use }: App, targetId: string, type: Table): Promise<string[]> {
  const rooms = store.findLite(shared, namedIn).filter((room) => [room.id, room.rootOriginId, room.partnerCompanyId].includes(targetId));
  if (!rooms.length) return [];
  const ids = new Set(rooms.map(({ id }) => id));
  const roots = rooms.flatMap(({ rootType, rootOriginId }) => (rootType === type && rootOriginId ? [String(rootOriginId)] : []));
  const through = (await use(rows).read(type, ['sharedFromRoom'])).filter((record) => ids.has(String(record['sharedFromRoom'])));
  return [...roots, ...through.map(({ id }) => id)];
}

export const answerRelatedIds: Answered = answer(
  relatedIds,
  { targetId: z.string(), type: recordType },
  async ({ targetId, type }, app) => {
    const belonging = await Promise.all(app.gather('belongingTo').map((idsOf) => idsOf(targetId, type, app)));
    return { ok: true, ids: [...new Set([...(await inSharedAccount(app, targetId, type)), ...belonging.flat()])] };
  },
);
