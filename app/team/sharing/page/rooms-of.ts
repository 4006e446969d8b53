import { ask } from '#core/page/ask.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { plainName } from '../shared/plain-name.ts';
import { isConversation } from '../shared/room-rules.ts';
import { type SharedRoom, sharedRooms } from '../shared/share-routes.ts';

/** The views of a record that are shared with others. A copy of somebody else's record finds the view it came from, by its mark or its name. */
export async function _shareResolveRooms(id: string, record: Fields = {}): Promise<SharedRoom[]> {
  const answer = await ask(sharedRooms, {});
  if (!answer.ok) return [];
  const name = plainName(firstText(record, 'companyName', 'name'));
  return answer.rooms.filter((room) => {
    if (isConversation(room)) return false;
    const isRoot = Boolean(id) && [room.rootOriginId, room.partnerCompanyId, room.copyId].includes(id);
    return isRoot || room.id === record['sharedFromRoom'] || (name !== '' && plainName(room.title || room.rootLabel || '') === name);
  });
}
