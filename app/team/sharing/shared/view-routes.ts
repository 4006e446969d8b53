import { route, type Route } from '#core/shared/route.ts';
import type { Mention } from '#book/notes/shared/note.ts';

export interface RoomTurn {
  role: 'user' | 'assistant';
  content: string;
}
/** Asks the AI about what a room holds; the new question is the last message. */
export const askAboutRoom: Route<
  { roomId: string; messages: RoomTurn[]; webSearch?: boolean; mentions?: Mention[] },
  { ok: true; text: string; webSearchUsed: boolean }
> = route('POST', '/api/ai/room-chat');

export const followPath = '/api/entity-layout/follow';
/** Whether the shares of a type are laid out like the record's own page. */
export const layoutFollows: Route<{ type?: string }, { ok: true; following: boolean }> = route('GET', followPath);
/** Drops the arrangement that they have of their own. */
export const followLayout: Route<{ type?: string }, { ok: true; following: true; dropped: boolean }> = route('POST', followPath);

/** Has a key once visits to the user's website are counted. */
export const siteBeacon: Route<object, { ok: true; key?: string }> = route('GET', '/api/site/beacon');
