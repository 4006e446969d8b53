// What a new computer takes over from a lost one: its live pages, and the keys in the links that people hold. Every computer
// leaves that with the organization beforehand, sealed with the key that only its members have.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { _tsDecrypt, _tsEncrypt } from '#team/organization/server/door.ts';
import { _tsCallOrgOp, recordSync } from '#team/sync/server/door.ts';
import type { HandedOver, LeftBehind } from '../../shared/lost.ts';
import type { Taken } from '../door.ts';

/** Something that a lost computer left; `id` is a hash, as it may be a secret. */
interface Inherited extends BaseRecord {
  from: string;
  kind: string;
  firstAt: number;
  done?: boolean;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    inherited: Inherited;
  }
}

/** A page that its service refuses for so long isn't there any more. */
const failsForMs = 7 * 24 * 3_600_000;
/** So long the records of the lost computer come first: leads and guests who are on file there must not arrive as new ones. */
const recordsFirstMs = 6 * 3_600_000;

interface Kept {
  kind: string;
  kept: string;
}
/** In bytes, before it is sealed: the organization's service takes 900,000 of what comes of it. */
const mostKept = 660_000;

/** Where it is too much, the kinds that take little room go first, so that no number of tasks costs a page its link. */
function fitting(kinds: readonly Kept[][]): Kept[] {
  const sizeOf = (one: Kept): number => Buffer.byteLength(JSON.stringify(one)) + 1;
  const sized = kinds.map((all) => ({ all, size: all.reduce((sum, one) => sum + sizeOf(one), 0) }));
  const fit: Kept[] = [];
  let room = mostKept;
  for (const one of sized.toSorted((a, b) => a.size - b.size).flatMap(({ all }) => all)) {
    const size = sizeOf(one);
    if (size > room) continue;
    fit.push(one);
    room -= size;
  }
  return fit;
}

export function _ownPages(app: App): number {
  return app
    .gather('handOver')
    .flat()
    .reduce((sum, { ownPages }) => sum + (ownPages?.(app) ?? 0), 0);
}

export function makeHandOver(app: App): (why: string) => Promise<HandedOver> {
  const { store, log } = app;
  let isRunning = false;
  let lastKept = '';

  async function leave(orgId: string, key: string): Promise<void> {
    const kinds: Kept[][] = [];
    for (const { kind, keep } of app.gather('handOver').flat()) kinds.push((await keep(app)).map((kept) => ({ kind, kept })));
    const all = fitting(kinds);
    const signature = createHash('sha256')
      .update(JSON.stringify([orgId, key, all]))
      .digest('hex');
    if (signature === lastKept) return;
    const kept = _tsEncrypt({ all }, key);
    await _tsCallOrgOp(app, 'Leave with your organization, sealed, what a new computer of yours would need', {
      op: 'orgKeep',
      orgId,
      kept,
    });
    lastKept = signature;
  }

  /** Whether the records of a lost computer are here; a pull that is under way brings them too. */
  async function hasBook({ isRestored }: LeftBehind): Promise<boolean> {
    const pulled = isRestored && (await app.use(recordSync).pullCycle());
    return pulled && (pulled.ok || pulled.busy === true);
  }

  async function takeAll(left: LeftBehind, key: string, why: string): Promise<{ took: number; waiting: number }> {
    const { lost: from, kept: sealed } = left;
    const { all } = (_tsDecrypt(sealed, key) ?? { all: [] }) as { all: Kept[] };
    const count = { took: 0, waiting: 0 };
    let hasCome: Promise<boolean> | undefined;
    for (const { kind, take } of app.gather('handOver').flat()) {
      for (const { kept } of all.filter((one) => one.kind === kind)) {
        const id = createHash('sha256').update(`${from} ${kind} ${kept}`).digest('hex').slice(0, 40);
        const before = store.get('inherited', id);
        if (before?.done) continue;
        const firstAt = before?.firstAt ?? app.now();
        const mayTake = (await (hasCome ??= hasBook(left))) || app.now() - firstAt > recordsFirstMs;
        const taking = mayTake ? take(app, kept, { from, firstAt, ownPages: _ownPages(app) }) : Promise.resolve<Taken>('wait');
        const result = await taking.catch((error: unknown): Taken => {
          if (!before) log(`[lost] a ${kind} is not taken over yet: ${reasonOf(error)}`);
          return app.now() - firstAt > failsForMs ? 'have' : 'wait';
        });
        await store.put('inherited', { id, from, kind, firstAt, done: result !== 'wait' });
        if (result === 'took') count.took += 1;
        if (result === 'wait') count.waiting += 1;
      }
    }
    if (count.took) log(`[lost] took over ${count.took} page(s) and key(s) from ${from} (${why}); ${count.waiting} wait`);
    return count;
  }

  async function pass(why: string): Promise<HandedOver> {
    const { on, orgId, key } = app.use(recordSync).cfg();
    if (!on) return { ok: true, skipped: 'not paired' };
    if (!key) return { ok: true, skipped: 'the App Lock is engaged' };
    await leave(orgId, key);
    const { left } = await _tsCallOrgOp<{ left: LeftBehind[] }>(app, 'Look for the pages of a lost computer that this one replaces', {
      op: 'orgLeftBehind',
      orgId,
    });
    const done = { took: 0, waiting: 0 };
    for (const one of left) {
      const { took, waiting } = await takeAll(one, key, why);
      done.took += took;
      done.waiting += waiting;
    }
    return { ok: true, ...done };
  }

  return async (why) => {
    if (isRunning) return { ok: false, busy: true };
    isRunning = true;
    try {
      return await pass(why);
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    } finally {
      isRunning = false;
    }
  };
}
