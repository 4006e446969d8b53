// What becomes of a change that another computer made: it is applied, it waits for its author's key, or it is refused.
import { z } from 'zod';
import { eachInSteps } from '#core/server/pause.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { SHARED_KINDS, type SignedChange } from '../shared/change.ts';
import type { NetZone } from '../shared/net-zone.ts';
import { applyOp } from './changes.ts';
import { authorKey, inOrder, type sigOk } from './ledger.ts';
import { fromOk, pubFor, type Me, type Sender } from './people.ts';

const mostPending = 200;
const mostProblems = 200;
const pendingMs = 7 * 86_400_000;

/** Who judges, and when. */
export interface Judge {
  me: Me;
  now: number;
  verifies: typeof sigOk;
}

const [text, texts, flag] = [z.string().optional(), z.array(z.string()).optional(), z.boolean().optional()];
const signedChange = z.object({
  opId: z.string().regex(/^op_\w{1,60}$/),
  at: z.iso.datetime(),
  kind: z.enum(SHARED_KINDS),
  name: z.string(),
  zoneId: z.string(),
  author: z.strictObject({ email: z.string(), installId: z.string() }),
  seq: z.int().min(1),
  prev: z.string(),
  sig: z.string().min(1),
  fields: z.record(z.string(), z.string()).optional(),
  email: text,
  ref: text,
  text,
  about: text,
  qid: text,
  category: text,
  formTitle: text,
  taskId: text,
  agreeId: text,
  action: text,
  title: text,
  hash: text,
  sentTo: texts,
  to: texts,
  cleared: texts,
  need: texts,
  toAll: flag,
  done: flag,
  requested: flag,
});

/** The change itself is kept, with whatever a later version put into it: the signature covers all of it. */
export function isChange(given: unknown): given is SignedChange {
  return signedChange.safeParse(given).success;
}

export function vet(zone: NetZone, change: SignedChange, { me, verifies }: Judge): 'ok' | 'nokey' | 'bad' {
  if (change.zoneId !== zone.id) return 'bad';
  const pub = pubFor(zone, change.author, me);
  if (!pub) return 'nokey';
  const isFork = (held: SignedChange): boolean =>
    held.seq === change.seq && held.opId !== change.opId && authorKey(held) === authorKey(change);
  return verifies(change, pub) && !Object.values(zone.log).some(isFork) ? 'ok' : 'bad';
}

export function problem(zone: NetZone, why: string, { now }: Judge, change?: SignedChange): void {
  const refused = { at: new Date(now).toISOString(), why, opId: change?.opId, author: change?.author };
  zone.problems = [...zone.problems, refused].slice(-mostProblems);
}

export function keepWaiting(zone: NetZone, op: SignedChange, { fromEmail, fromInstallId }: Sender, { now }: Judge): void {
  if (zone.pending.some((held) => held.op.sig === op.sig && held.op.opId === op.opId)) return;
  zone.pending = [...zone.pending, { at: new Date(now).toISOString(), fromEmail, fromInstallId, op }].slice(-mostPending);
}

/** Tries the waiting changes again, now that more keys may be known. Gives those that were taken. */
export function takeWaiting(zone: NetZone, judge: Judge): { op: SignedChange; row: Act }[] {
  return zone.pending.splice(0).flatMap((held) => {
    const verdict = fromOk(zone, held) ? vet(zone, held.op, judge) : 'nokey';
    if (verdict === 'bad') problem(zone, 'a waiting change did not check: not taken', judge, held.op);
    if (verdict === 'nokey' && judge.now - Date.parse(held.at) < pendingMs) zone.pending.push(held);
    const row = verdict === 'ok' && applyOp(zone, held.op);
    return row ? { op: held.op, row } : [];
  });
}

export async function changesIn(state: { log: Record<string, unknown> } | undefined): Promise<{ changes: SignedChange[]; unread: number }> {
  const given = Object.values(state?.log ?? {});
  const changes: SignedChange[] = [];
  await eachInSteps(given, (change) => void (isChange(change) && changes.push(change)));
  return { changes: changes.sort(inOrder), unread: given.length - changes.length };
}

/** Takes somebody's whole history. Each change is vetted: nobody vouches for another's. Gives what was new, and how many were refused. */
export async function mergeState(
  zone: NetZone,
  changes: readonly SignedChange[],
  judge: Judge,
): Promise<{ taken: { op: SignedChange; row: Act }[]; refused: number }> {
  const merged: Awaited<ReturnType<typeof mergeState>> = { taken: [], refused: 0 };
  await eachInSteps(changes, (op) => {
    if (zone.log[op.opId]) return;
    const verdict = vet(zone, op, judge);
    const row = verdict === 'ok' && applyOp(zone, op);
    if (row) merged.taken.push({ op, row });
    if (verdict === 'bad') merged.refused += 1;
    if (verdict === 'nokey') keepWaiting(zone, op, { fromEmail: op.author.email, fromInstallId: op.author.installId }, judge);
  });
  return merged;
}
