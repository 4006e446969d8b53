import type { NewsItem } from '#ai/chat/shared/news.ts';
import { on } from '#core/page/handlers.ts';
import { isHousekeeping } from '../../shared/acts.ts';
import { verbOf, type ZoneEvent } from '../../shared/room-inbox.ts';

/** Housekeeping, such as a "Got it" on an update, is no news. */
export function _zvWzQuiet(event: ZoneEvent): boolean {
  return isHousekeeping(event);
}
/** What a reader of a Work Zone did there, in a line; empty for other zones. */
export function _zvWzSub({ did, text = '' }: ZoneEvent): string {
  return did ? text.slice(0, 120).trim() : '';
}

const mostTold = 8;
/** The newest event that this window found when it first asked. */
let openedAt: string | undefined;
/** The newest that it has seen of each zone since. They are read one after another, so a later answer may bring an earlier event. */
const seenUntil = new Map<string, string>();

/** A zone that a teammate shares brings its past along. */
const startedAt = new Date().toISOString();

const newest = (events: { at: string }[]): string => events.reduce((latest, { at }) => (at > latest ? at : latest), '');

/** What was written into a form with one question, such as the note box of a seller's page. */
function onlyAnswer({ fields = {} }: ZoneEvent): string | undefined {
  const answers = Object.values(fields).filter((answer) => answer.trim());
  return answers.length === 1 ? answers[0] : undefined;
}

function newsOf(event: ZoneEvent): NewsItem {
  const { at, name, roomName, roomId, entityId, entityType, text, taskLabel, formTitle, label } = event;
  const what = verbOf(event);
  const sub = _zvWzSub(event) || (text ?? onlyAnswer(event) ?? taskLabel ?? formTitle ?? label ?? '').slice(0, 120).trim();
  const title = `${name?.trim() || 'Someone'} ${what} · ${roomName || 'a zone'}`;
  return {
    kind: 'zone',
    at,
    actAt: at,
    title,
    sub,
    ...(entityId && { entityId }),
    ...(entityType && { entityType }),
    ...(roomId && { roomId }),
  };
}

/** Tells the chat of what happened in the zones since the window last asked; nothing older than the window rings. */
export function _roomNewsRing(items: ZoneEvent[]): void {
  const events = items.filter((event) => event.kind && event.kind !== 'view' && event.at && !_zvWzQuiet(event));
  if (openedAt === undefined) openedAt = newest(events);
  const before = openedAt;
  const since = ({ roomId = '', isTheirs }: ZoneEvent): string =>
    seenUntil.get(roomId) ?? (isTheirs && startedAt > before ? startedAt : before);
  const fresh = events.filter((event) => event.at > since(event)).toSorted((a, b) => a.at.localeCompare(b.at));
  for (const { at, roomId = '' } of fresh) seenUntil.set(roomId, at);
  if (!fresh.length) return;
  on._zvChatNotify(fresh.length, fresh.slice(-mostTold).map(newsOf));
}
