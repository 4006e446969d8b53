import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { relatedIds } from '../../shared/related-ids.ts';
import { rows } from '../door.ts';
import { recordType } from '../record-type.ts';

const shared = tableName('shared_room');
const namedIn = ['rootType', 'rootOriginId', 'partnerCompanyId'] as const;

/** A shared account holds its root record and what came through it. */
export const answerRelatedIds: Answered = answer(
  relatedIds,
  { targetId: z.string(), type: recordType },
  async ({ targetId, type }, { store, use }) => {
    const rooms = store.findLite(shared, namedIn).filter((room) => [room.id, room.rootOriginId, room.partnerCompanyId].includes(targetId));
    if (!rooms.length) return { ok: true, ids: [] };
    const ids = new Set(rooms.map(({ id }) => id));
    const roots = rooms.flatMap(({ rootType, rootOriginId }) => (rootType === type && rootOriginId ? [String(rootOriginId)] : []));
    const through = (await use(rows).read(type, ['sharedFromRoom'])).filter((record) => ids.has(String(record['sharedFromRoom'])));
    return { ok: true, ids: [...new Set([...roots, ...through.map(({ id }) => id)])] };
  },
);
