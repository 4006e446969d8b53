// The agent console: the questions that wait in one owner's zones, to be answered from a phone. Its address is its key.
import { createHmac } from 'node:crypto';
import { z } from 'zod';
import { readBody } from '#core/server/http/body.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { byConsole } from '#zones/hub/shared/operations.ts';
import { longestAnswer } from '#zones/hub/shared/threads.ts';
import { hashOf } from '../callers.ts';
import { forAnyone, type Cloud, type Endpoint } from '../cloud.ts';
import { titleOf } from './notices.ts';
import { forOwners } from './owner.ts';
import { conversationOf } from './readers.ts';
import { addAct, keptSecret, payloadOf, randomHex, type Room } from './room.ts';

const path = `${cloudPaths.roomBaseUrl}/console`;

function addressFor(cloud: Cloud, owner: string, rotate?: boolean): string {
  const kept = cloud.db.prepare('SELECT salt FROM room_consoles WHERE owner = ?').pluck().get(owner) as string | undefined;
  const salt = (!rotate && kept) || randomHex(16);
  const key = createHmac(
    'sha256',
    keptSecret(cloud, 'console', () => randomHex(32)),
  )
    .update(salt)
    .digest('hex');
  cloud.db.prepare('INSERT OR REPLACE INTO room_consoles VALUES (?, ?, ?)').run(owner, hashOf(key), salt);
  return `${cloud.address}${path}/${key}`;
}

const gone = (): Reply => plainPage(404, 'This address no longer works', 'Get a new one in the app.');

/** Nothing once the address was replaced. */
function roomsBehind({ db }: Cloud, key: string): Room[] | undefined {
  const owner = db.prepare('SELECT owner FROM room_consoles WHERE keyHash = ?').pluck().get(hashOf(key));
  if (!owner) return undefined;
  return db.prepare("SELECT * FROM rooms WHERE owner = ? AND downAt = ''").all(owner) as Room[];
}

function waitingIn(cloud: Cloud, room: Room): string[] {
  const { questions, answers } = conversationOf(cloud, room);
  if (!questions.length) return [];
  const payload = payloadOf(cloud, room);
  const answered = new Set([...(payload.qa ?? []).map(({ at }) => at), ...answers.map(({ qid }) => qid)]);
  return questions
    .filter(({ at }) => !answered.has(at))
    .map(({ name, text, at }) => {
      const question = `${room.token}|${at}`;
      return `<form method="post" id="q=${question}" style="margin-block: 2rem">
      <small>${xmlText(name)} · ${xmlText(titleOf(payload))}</small><p>${xmlText(text)}</p>
      <textarea name="a" aria-label="Your answer" required maxlength="${longestAnswer}" rows="3"></textarea>
      <button name="q" value="${question}">Answer</button></form>`;
    });
}

export const consoleEndpoints: Endpoint[] = [
  forOwners('agentLink', { rotate: z.boolean().optional() }, ({ rotate }, cloud, { email }) => ({ url: addressFor(cloud, email, rotate) })),
  forAnyone({ method: 'GET', path: `${path}/:key` }, { key: z.string() }, ({ key }, cloud) => {
    const rooms = roomsBehind(cloud, key);
    if (!rooms) return gone();
    const waiting = rooms.flatMap((room) => waitingIn(cloud, room));
    return plainPage(200, 'Questions that wait for you', waiting.length ? '' : 'None just now.', waiting.join(''));
  }),
  forAnyone({ method: 'POST', path: `${path}/:key`, rawBody: true }, { key: z.string() }, async ({ key }, cloud, { req }) => {
    const body = await readBody(req, 64 * 1024);
    if (body instanceof Reply) return body;
    const form = new URLSearchParams(body.toString());
    const [token, qid] = (form.get('q') ?? '').split('|');
    const text = form.get('a')?.trim().slice(0, longestAnswer);
    const rooms = roomsBehind(cloud, key);
    if (!rooms) return gone();
    const room = rooms.find((one) => one.token === token);
    if (!room || !qid || !text)
      return plainPage(400, 'The answer was not sent', 'It is empty, or its zone is down. Go back, and try again.');
    addAct(cloud, room, { kind: 'answer', qid, text, name: payloadOf(cloud, room).sharedBy?.name, by: byConsole, byEmail: room.owner });
    return new Reply(303, { location: `${cloud.address}${path}/${key}` }, '');
  }),
];
