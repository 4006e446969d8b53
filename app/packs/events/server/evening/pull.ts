/** Brings what the hosts marked and what the guests said, after the registrations themselves. */
import type { App } from '#core/server/app.ts';
import { eventRecords } from '../door.ts';
import { askEvents } from '../service.ts';
import { applyCheckins } from './checkin.ts';
import { _evFeedbackStore } from './feedback.ts';

export async function pullEvening(app: App): Promise<void> {
  const rooms = (app.loadConfig().eventRooms ?? []).filter(({ token }) => token);
  if (!rooms.length) return;
  const asked = Object.fromEntries(rooms.map(({ token = '', eveningCursor = 0 }) => [token, eveningCursor]));
  const answer = await askEvents(app, 'eveningPull', { pages: asked });
  if (!answer.ok) return app.log(`[events] nothing came of the evening: ${answer.error}`);
  for (const { eventToken, people, answers } of answer.pages) {
    const event = await app.use(eventRecords).byToken(eventToken);
    if (event) await applyCheckins(app, event, eventToken, people);
    await _evFeedbackStore(app, answers);
  }
  const cursors = new Map(answer.pages.map(({ eventToken, cursor }) => [eventToken, cursor]));
  if (cursors.size)
    await app.saveConfig(({ eventRooms = [] }) => ({
      eventRooms: eventRooms.map((room) => {
        const eveningCursor = cursors.get(room.token ?? '');
        return eveningCursor === undefined ? room : { ...room, eveningCursor };
      }),
    }));
}
