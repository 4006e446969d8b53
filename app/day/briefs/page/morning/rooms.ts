/** Zones whose readers are active: shown on the pages of the day, and seen by that. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { card, row } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { markZoneSeen, zoneList } from '#zones/hub/shared/zone.ts';

const mostShown = 6;

export async function _briefRoomsLoad(body: HTMLElement): Promise<void> {
  const place = body.querySelector<HTMLElement>('#briefRooms');
  const answer = place && (await ask(zoneList, {}));
  if (!place || !answer?.ok) return;
  const active = answer.rooms.filter(({ newCount, unanswered }) => newCount > 0 || unanswered > 0);
  place.hidden = !active.length;
  if (!active.length) return;
  const lines = active.slice(0, mostShown).map(({ id, title = '', entityName = '', newCount, unanswered }) => {
    const news = [title && entityName, newCount > 0 && `${newCount} new`, unanswered > 0 && `${counted(unanswered, 'question')} waiting`];
    return row({
      title: title || entityName || 'A zone',
      detail: news.filter(Boolean).join(' · '),
      press: call('_briefOpenRoomInbox', id),
    });
  });
  rewrite(place, card({ title: 'Buyers are engaging', count: active.length, body: lines }));
  // What needs no answer has been told now.
  for (const { id, newCount, unanswered } of active.slice(0, mostShown)) if (newCount && !unanswered) void ask(markZoneSeen, { id });
}

/** The zone's block on the Shares page, at what waits for an answer. */
export async function _briefOpenRoomInbox(zoneId: string): Promise<void> {
  on._saRoomSeg[zoneId] = 'todo';
  on._saRoomOpenId = zoneId;
  await on.goPanel('shared-accounts');
  await on._saLoadProspectRooms(false);
  document.getElementById('saProspectRooms')?.scrollIntoView({ behavior: 'smooth', block: 'start' });
}
