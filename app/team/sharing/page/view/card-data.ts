import { ask } from '#core/page/ask.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { ownedRecord, type SharedRoom } from '../../shared/share-routes.ts';
import type { RoomContext } from './context.ts';
import { _roomIsMine } from './identity.ts';
import { _ROOM_ENTITY_CARDS } from './section-body.ts';

const patienceMs = 4000;
/** What these would load is the user's own, and not for a view that others see. */
const _ROOM_NO_LOAD: ReadonlySet<string> = new Set(['shared_with']);

/** The sections whose loaders a shared view runs. */
export function _roomLifecycleTypes(entries: readonly { type: string; enabled?: boolean; tabs?: string[] }[]): string[] {
  const types = entries.flatMap(({ type, enabled, tabs = [] }) => (enabled === false ? [] : [type, ...tabs]));
  return [...new Set(types)].filter((type) => _ROOM_ENTITY_CARDS[type]);
}

async function load(type: string, context: CardContext): Promise<object> {
  try {
    return (await SECTION_REGISTRY[type]?.loadEntity?.(context)) ?? {};
  } catch (error) {
    console.error(`[room] the card ${type} could not load:`, error);
    return {};
  }
}

async function ownRecordOf(room: SharedRoom): Promise<{ id: string; name: string } | null> {
  if (_roomIsMine(room) && room.rootOriginId) return { id: room.rootOriginId, name: room.title || room.rootLabel || '' };
  const answer = await ask(ownedRecord, { roomId: room.id });
  return answer.ok ? answer.owned : null;
}

/** Fills the gaps of a shared view from the user's own record of the account; nothing that was shared is replaced. */
export async function _roomLoadCardData(room: SharedRoom, context: RoomContext, types: readonly string[]): Promise<void> {
  const owned = types.length ? await ownRecordOf(room) : null;
  if (!owned) return;
  const { id, name } = owned;
  context.ownedId = id;
  const type = room.rootType || 'company';
  const own = {
    ...context,
    mode: 'room',
    type,
    scope: type,
    id,
    record: { id, companyId: id, name, companyName: name },
  } as unknown as CardContext;
  const loading = Promise.all(types.filter((one) => !_ROOM_NO_LOAD.has(one)).map((one) => load(one, own)));
  const late = new Promise<object[]>((done) => setTimeout(done, patienceMs, []));
  for (const loaded of await Promise.race([loading, late])) {
    for (const [key, value] of Object.entries(loaded)) {
      const known = context[key];
      if (known === undefined || (Array.isArray(known) && !known.length)) context[key] = value;
    }
  }
}
