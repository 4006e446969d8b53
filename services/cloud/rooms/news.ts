// Subscribers hear of a page's changes once an hour at most: whoever publishes it again to mend a word mails nobody twice.
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { closesAt } from '#zones/hub/shared/zone.ts';
import type { Cloud } from '../cloud.ts';
import { tellSubscribers } from './notices.ts';
import { findRoom, hour, payloadOf, type Room } from './room.ts';

/** `told` holds who heard of what waits in a mail of their own; empty where nothing waits. */
interface News {
  room: string;
  toldMs: number;
  told: string;
}

/** Tells of a change, or keeps it for later where subscribers heard from this page a moment ago. Gives how many were told. */
export async function tellOfChange(cloud: Cloud, room: Room, payload: ZonePayload, told: string[] = []): Promise<number> {
  const { db } = cloud;
  const { token } = room;
  const last = db.prepare<[string], News>('SELECT * FROM room_news WHERE room = ?').get(token);
  if (last && cloud.now() - last.toldMs < hour) {
    // Whoever heard of one change only still waits for the others.
    const heard = last.told ? (JSON.parse(last.told) as string[]).filter((email) => told.includes(email)) : told;
    db.prepare('UPDATE room_news SET told = ? WHERE room = ?').run(JSON.stringify(heard), token);
    return 0;
  }
  const count = await tellSubscribers(cloud, room, payload, { told });
  if (count) db.prepare("INSERT OR REPLACE INTO room_news VALUES (?, ?, '')").run(token, cloud.now());
  return count;
}

/** Tells of the changes that waited. */
export async function tellWaitingNews(cloud: Cloud): Promise<void> {
  const { db, now } = cloud;
  db.prepare("DELETE FROM room_news WHERE toldMs <= ? AND told = ''").run(now() - hour);
  for (const { room: token, told } of db.prepare<[number], News>('SELECT * FROM room_news WHERE toldMs <= ?').all(now() - hour)) {
    db.prepare("UPDATE room_news SET toldMs = ?, told = '' WHERE room = ?").run(now(), token);
    const room = findRoom(cloud, token);
    if (room && !room.downAt && !(closesAt(room) < now()))
      await tellSubscribers(cloud, room, payloadOf(cloud, room), { told: JSON.parse(told) as string[] });
  }
}
