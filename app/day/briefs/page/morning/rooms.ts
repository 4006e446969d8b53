/** Zones whose readers are active: shown on the pages of the day, and seen by that. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { card, row } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { needs } from '#zones/desk/shared/needs.ts';
import { roomInbox } from '#zones/hub/shared/room-inbox.ts';
import { markZoneSeen, zoneList } from '#zones/hub/shared/zone.ts';
import { titleAny } from '../skin/titles.ts';

const mostShown = 6;

const readZones = () => Promise.all([ask(zoneList, {}), ask(roomInbox, { only: 'new' })]);
let begun: ReturnType<typeof readZones> | undefined;

/** Reads the zones beside the brief: their lines stand at its top, and would push the others down later. */
export function beginZones(): void {
  begun = readZones();
}

export async function _briefRoomsLoad(body: HTMLElement): Promise<void> {
  const place = body.querySelector<HTMLElement>('#briefRooms');
  if (!place) return;
  const reading = begun ?? readZones();
  begun = undefined;
  const [answer, inbox] = await reading;
  if (!answer.ok) return;
  const active = answer.rooms.filter(({ newCount, unanswered }) => newCount > 0 || unanswered > 0);
  place.hidden = !active.length;
  if (!active.length) return;
  const lines = active.slice(0, mostShown).map(({ id, title = '', entityName = '', newCount, unanswered }) => {
    const news = [
      title && entityName !== title && entityName,
      newCount > 0 && `${newCount} new`,
      unanswered > 0 && `${unanswered} waiting for an answer`,
    ];
    return row({
      title: title || entityName || 'A zone',
      detail: news.filter(Boolean).join(' · '),
      press: call('_briefOpenRoomInbox', id),
    });
  });
  if (rewrite(place, card({ title: 'Buyers are engaging', count: active.length, body: lines }))) titleAny(place.firstElementChild!);
  // What asks for nothing has been told now. A request or a comment waits until it was read.
  const waiting = new Set(inbox.ok ? needs(inbox.items ?? []).map(({ roomId }) => roomId) : active.map(({ id }) => id));
  for (const { id, newCount, unanswered } of active.slice(0, mostShown))
    if (newCount && !unanswered && !waiting.has(id)) void ask(markZoneSeen, { id });
}

/** The zone on the Shares page, at what waits for an answer. */
export const _briefOpenRoomInbox = (zoneId: string): Promise<void> => on._saRiFocus(zoneId, '', 'todo');
