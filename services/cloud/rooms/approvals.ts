// A colleague whom a partner's reader suggests is approved from the mail that tells the owner of it.
import { z } from 'zod';
import { plainPage } from '#core/server/http/plain-page.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { TeammateOk } from '#zones/hub/shared/operations.ts';
import { hashOf } from '../callers.ts';
import { forAnyone, type Cloud, type Endpoint } from '../cloud.ts';
import type { Reader } from './gate.ts';
import { hour, isoNow, mailAddress, payloadOf, randomHex, spend, type Room } from './room.ts';

const path = `${cloudPaths.roomBaseUrl}/approve`;
const mostMails = { most: 20, perMs: hour };
const keptMs = 30 * 24 * hour;

interface Row extends TeammateOk {
  room: string;
}

/** Mails the owner of a partner's page, with a link that approves the suggestion. */
export async function askApproval(cloud: Cloud, { room }: Reader, { formTitle, fields = {}, name: by }: Act): Promise<void> {
  const email = mailAddress.safeParse(fields['email']).data;
  const payload = payloadOf(cloud, room);
  if (formTitle !== 'wz_teammate' || !email || payload.work?.lens !== 'partner') return;
  const [secret, name] = [randomHex(16), fields['name']?.trim().slice(0, 90) || email];
  const key = fields['key']?.slice(0, 64) || secret;
  try {
    spend(cloud, `approvals of ${room.token}`, mostMails);
    cloud.db
      .prepare("INSERT INTO room_approvals VALUES (?, ?, ?, ?, ?, '', ?)")
      .run(hashOf(secret), room.token, key, name, email, cloud.now());
    await cloud.sendMail({
      to: room.owner,
      subject: `${by || 'A reader'} asks to add ${name} to ${payload.title || 'your page'}`,
      text: [
        `${name} <${email}>`,
        fields['note'] ?? '',
        `Add them, and send them their link: ${cloud.address}${path}/${secret}`,
        'To pass, do nothing.',
      ]
        .filter(Boolean)
        .join('\n\n'),
    });
  } catch (error) {
    // The suggestion itself is kept, and becomes a task in the app.
    cloud.log(`[rooms] a suggestion was not mailed: ${reasonOf(error)}`);
  }
}

export function approvedFor({ db, now }: Cloud, { token }: Pick<Room, 'token'>): TeammateOk[] {
  return db
    .prepare<[string, number], TeammateOk>("SELECT key, name, email, at FROM room_approvals WHERE room = ? AND at != '' AND askedMs > ?")
    .all(token, now() - keptMs);
}

export function forgetApprovals({ db, now }: Cloud): void {
  db.prepare('DELETE FROM room_approvals WHERE askedMs < ?').run(now() - keptMs);
}

const rowFor = ({ db }: Cloud, key: string): Row | undefined =>
  db.prepare<[string], Row>('SELECT room, key, name, email, at FROM room_approvals WHERE id = ?').get(hashOf(key));
const gone = (): ReturnType<typeof plainPage> =>
  plainPage(404, 'This link no longer works', 'Open the page in the app, and add them under People.');

export const approvalEndpoints: Endpoint[] = [
  // Mail programs look at links ahead, so only the button approves.
  forAnyone({ method: 'GET', path: `${path}/:key` }, { key: z.string() }, ({ key }, cloud) => {
    const row = rowFor(cloud, key);
    const form = '<form method="post"><button>Add them</button></form>';
    return row ? plainPage(200, `Add ${row.name} to the page?`, `They get a link of their own by mail, to ${row.email}.`, form) : gone();
  }),
  forAnyone({ method: 'POST', path: `${path}/:key`, rawBody: true }, { key: z.string() }, ({ key }, cloud) => {
    const row = rowFor(cloud, key);
    if (!row) return gone();
    cloud.db.prepare("UPDATE room_approvals SET at = ? WHERE id = ? AND at = ''").run(isoNow(cloud), hashOf(key));
    return plainPage(200, `${row.name} is added`, 'Their link goes out as soon as your zovira is open.');
  }),
];
