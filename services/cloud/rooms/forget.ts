// Somebody asked the owner to be erased: their rooms keep nothing of what that reader said, and no address to write to.
import { z } from 'zod';
import { everyAddress } from '#core/shared/header-addresses.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { OwnerOperations } from '#zones/hub/shared/operations.ts';
import type { Caller } from '../callers.ts';
import type { Cloud, Endpoint } from '../cloud.ts';
import { viewersOf } from './gate.ts';
import { forOwners } from './owner.ts';
import { cutTo, payloadOf, type Room } from './room.ts';

const byAddress = ['subscribers', 'choices', 'guests', 'grants', 'approvals', 'sent_codes'];
const byReference = ['devices', 'links', 'time'];
const plain = (text: string = ''): string => text.trim().toLowerCase();

function forgetIn(cloud: Cloud, room: Room, addresses: ReadonlySet<string>, names: ReadonlySet<string>): void {
  const { db } = cloud;
  const { token } = room;
  const guests = db.prepare<[string], { ref: string; email: string }>('SELECT ref, email FROM room_guests WHERE room = ?').all(token);
  const readers = [...[...viewersOf(room)].map(([ref, { email }]) => ({ ref, email })), ...guests];
  const refs = new Set(readers.flatMap(({ ref, email }) => (addresses.has(plain(email)) ? ref : [])));
  const knownOthers = new Set(readers.flatMap(({ ref, email }) => (email && !refs.has(ref) ? ref : [])));

  const acts = db.prepare<[string], { at: string; act: string }>('SELECT at, act FROM room_acts WHERE room = ?').all(token);
  const isNamed = (text: string): boolean => (text.toLowerCase().match(everyAddress) ?? []).some((address) => addresses.has(address));
  /** A name tells only of those whom no link or sign-in tells apart. */
  const isCalled = ({ ref = '', name, byEmail }: Act): boolean => !byEmail && !knownOthers.has(ref) && names.has(plain(name));
  const isTheirs = (act: Act, text: string): boolean => refs.has(act.ref ?? '') || isCalled(act) || isNamed(text);
  for (const { at, act } of acts) {
    if (!isTheirs(JSON.parse(act) as Act, act)) continue;
    db.prepare('DELETE FROM room_acts WHERE room = ? AND at = ?').run(token, at);
    db.prepare("DELETE FROM room_acts WHERE room = ? AND kind = 'answer' AND act ->> 'qid' = ?").run(token, at);
  }
  for (const table of byAddress)
    for (const address of addresses) db.prepare(`DELETE FROM room_${table} WHERE room = ? AND email = ?`).run(token, address);
  for (const table of byReference)
    for (const ref of refs) db.prepare(`DELETE FROM room_${table} WHERE room = ? AND ref = ?`).run(token, ref);

  const { viewers = {}, ...payload } = payloadOf(cloud, room);
  const others = Object.fromEntries(Object.entries(viewers).filter(([ref]) => !refs.has(ref)));
  db.prepare('UPDATE rooms SET viewers = ? WHERE token = ?').run(JSON.stringify(others), token);
  db.prepare('UPDATE room_pages SET payload = ? WHERE room = ?').run(JSON.stringify({ ...payload, viewers: others }), token);
}

function forget({ addresses, names }: OwnerOperations['roomForget']['sent'], cloud: Cloud, { email }: Caller): object {
  const [them, called] = [new Set(addresses.map(plain)), new Set(names.map(plain))];
  cloud.db.transaction(() => {
    for (const room of cloud.db.prepare<[string], Room>('SELECT * FROM rooms WHERE owner = ?').all(email))
      forgetIn(cloud, room, them, called);
  })();
  return {};
}

export const forgetEndpoints: Endpoint[] = [
  forOwners('roomForget', { addresses: z.array(cutTo(254)).max(1000), names: z.array(cutTo(120)).max(1000) }, forget),
];
