// Brings the book's zones up on a cloud of one's own, with what readers did there. One that is down can be published again.
import type { AnyRecord } from '#core/shared/records.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import type { Cloud } from '../../services/cloud/cloud.ts';

type Ask = (route: { method: string; path: string }, sent?: object) => Promise<object>;

export async function publishZones({ db, address }: Cloud, owner: string, ask: Ask): Promise<void> {
  const table = '/api/entity/prospect_room';
  const { records } = (await ask({ method: 'GET', path: table })) as { records: AnyRecord[] };
  const zones = (records as Zone[]).filter(({ roomToken }) => roomToken);
  const room = db.prepare(
    "INSERT INTO rooms (token, owner, previewKey, build, viewers, downAt, createdAt, updatedAt) VALUES (?, ?, ?, '', '{}', ?, ?, '')",
  );
  const page = db.prepare('INSERT INTO room_pages (room, payload) VALUES (?, ?)');
  const act = db.prepare('INSERT OR IGNORE INTO room_acts VALUES (?, ?, ?, ?)');
  const time = db.prepare("INSERT INTO room_time VALUES (?, ?, '', ?)");
  for (const { id, roomToken = '', publishedAt, unpublishedAt = '', activity = [], engage = {}, content = {} } of zones) {
    room.run(roomToken, owner, roomToken, unpublishedAt, publishedAt);
    page.run(roomToken, JSON.stringify(content));
    for (const done of activity) act.run(roomToken, done.at, done.kind, JSON.stringify(done));
    for (const [ref, ms] of Object.entries(engage)) time.run(roomToken, ref, ms);
    await ask({ method: 'POST', path: table }, { record: { id, url: `${address}/r/${roomToken}`, previewKey: roomToken } });
  }
  await ask({ method: 'POST', path: '/api/zones-home/bulk' }, { op: 'update', ids: zones.filter(isLive).map(({ id }) => id) });
}
