// Sends the records of lost computers to those that replace them. The organization's service hands the orders to one install alone.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord, Table, TableName } from '#core/shared/records.ts';
import { _mailHappened, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { keepersOf } from '#team/organization/shared/organization.ts';
import { _tsCallOrgOp, recordSync, teammates, writeEach } from '#team/sync/server/door.ts';
import type { Restored, RestoreOrder, SentBook } from '../../shared/lost.ts';

const atOnce = 200;

export interface Restoring {
  restoreNow(why: string): Promise<Restored>;
  isRestoring(): boolean;
  last(): { at: string; done: SentBook[] } | null;
}

function timeOf({ updatedAt, createdAt }: AnyRecord): number {
  return Date.parse(updatedAt ?? '') || Date.parse(createdAt ?? '') || 1;
}

export function makeRestoring(app: App): Restoring {
  const { store, log, use } = app;
  let isRunning = false;
  let last: { at: string; done: SentBook[] } | null = null;

  /** Each record of a table, many in a transaction. */
  async function eachRecord(type: TableName, work: (record: AnyRecord) => void): Promise<void> {
    store.ensureTable(type);
    const rows = await store.findLiteSoon(type, []);
    for (let from = 0; from < rows.length; from += atOnce) {
      const ids = rows.slice(from, from + atOnce).map(({ id }) => id);
      await writeEach(app, store.findLeanIds(type as Table, ids) as AnyRecord[], work);
    }
  }
  /** Whether the lost computer kept what an install wrote: its own, and that of those which it had replaced. */
  const wasOf = (lost: string, installId: unknown): boolean =>
    keepersOf(use(teammates).knownMembers(), String(installId ?? '')).includes(lost);
  const bookTypes = (): TableName[] => [...use(recordSync).syncableTypes(), ...use(recordSync).MAIL];

  /** Queues what the replacement is to have: what was the lost computer's own, and what this one shared with it. */
  async function _bookFor(lost: string, handTo: string): Promise<Omit<SentBook, 'lost' | 'handTo'>> {
    const sync = use(recordSync);
    const sides = await sync.sideMap();
    const queued = new Set<string>();
    let own = 0;
    const isWork = (type: string, record: AnyRecord): boolean => {
      try {
        return sync.sideOk(type, record, sides);
      } catch {
        return false;
      }
    };
    /** What another colleague made comes from their own computer, which alone knows whom it reaches. A draft of this user's is theirs to send. */
    const reaches = (type: TableName, record: AnyRecord): boolean => {
      const isDraft = sync.MAIL.includes(type) && !_mailHappened(record as EmailSend);
      const aud = record.syncedFromInstall || isDraft ? undefined : sync.audOf(type, record);
      return aud === 'org' || [lost, handTo].some((id) => aud?.includes(id));
    };
    const queue = (type: TableName, record: AnyRecord): void => {
      const isOwn = wasOf(lost, record.syncedFromInstall || record.createdByInstallId);
      if (record.teamSyncOff || !(isOwn || reaches(type, record)) || !isWork(type, record)) return;
      const [t, clock] = [timeOf(record), sync.clockGet(type, record.id)?.f];
      const f = Object.fromEntries(Object.entries(record).filter(([field, value]) => sync.fieldOk(field, value)));
      const ft = Object.fromEntries(Object.keys(f).map((field) => [field, clock?.[field] ?? t]));
      if (!Object.keys(f).length) return;
      const qid = `rf:${handTo}:${type}:${record.id}`;
      sync.queue({ qid, k: 'rec', type, rid: record.id, f, ft, t, aud: [handTo], rf: handTo, ...(isOwn && { own: true }) });
      queued.add(record.id);
      if (isOwn) own += 1;
    };
    for (const type of bookTypes()) {
      await eachRecord(type, (record) => queue(type, record)).catch((error: unknown) =>
        log(`[lost] ${type} can’t be read for the new computer: ${reasonOf(error)}`),
      );
    }
    return { records: queued.size, own, links: await queueLinks(queued, handTo) };
  }

  async function queueLinks(queued: ReadonlySet<string>, handTo: string): Promise<number> {
    let count = 0;
    await writeEach(app, [...queued], (a) => {
      // Links stand in both directions; one of them is enough.
      for (const b of store.getLinked(a)) {
        if (a >= b || !queued.has(b)) continue;
        use(recordSync).queue({ qid: `rf:${handTo}:l:${a}|${b}`, k: 'link', a, b, t: app.now(), aud: [handTo], rf: handTo });
        count += 1;
      }
    });
    return count;
  }

  /** The replacement is this very computer: what it had from the lost one is its own from now on. */
  async function keepAsOwn(lost: string): Promise<Omit<SentBook, 'lost' | 'handTo'>> {
    let own = 0;
    for (const type of bookTypes()) {
      const rows = await store.findLiteSoon(type, ['syncedFromInstall']);
      for (const { id } of rows.filter(({ syncedFromInstall }) => wasOf(lost, syncedFromInstall))) {
        await pause();
        if (await store.patch(type as Table, id, { syncedFromInstall: undefined }, { actor: 'sync' })) own += 1;
      }
    }
    return { records: own, own, links: 0 };
  }

  async function send({ lost, handTo }: RestoreOrder): Promise<SentBook | undefined> {
    const { orgId, installId } = use(recordSync).cfg();
    if (handTo !== installId && (await use(teammates).members())[handTo]?.status !== 'active')
      return void log(`[lost] restore for ${handTo} not sent: it is not in the organization yet`);
    const book = { lost, handTo, ...(await (handTo === installId ? keepAsOwn(lost) : _bookFor(lost, handTo))) };
    const pushed = await use(recordSync).pushCycle();
    if (!pushed.ok && !pushed.busy)
      return void log(
        `[lost] restore for ${handTo} queued, push failed: ${pushed.error ?? pushed.skipped ?? ''} -- retried on the next pass`,
      );
    const { records, own, links } = book;
    await _tsCallOrgOp(app, 'Tell your organization that a lost computer’s records were sent', {
      op: 'orgRestoreDone',
      orgId,
      lost,
      records,
      links,
    });
    const text = `Sent a lost computer’s book to its replacement: ${records} record(s), ${own} of them its own, ${links} link(s)`;
    await use(recordSync).syncLog('share', text, { n: records });
    return book;
  }

  async function pass(why: string): Promise<Restored> {
    const { on, orgId } = use(recordSync).cfg();
    if (!on) return { ok: true, skipped: 'not paired' };
    if (app.config.isLocked()) return { ok: true, skipped: 'the App Lock is engaged' };
    const { restores } = await _tsCallOrgOp<{ restores: RestoreOrder[] }>(app, 'Look for lost computers whose records are to be sent on', {
      op: 'orgRestoreNext',
      orgId,
    });
    // A computer that has just joined must be known before anything is sealed for it.
    if (restores.length) await use(teammates).members(true);
    const done: SentBook[] = [];
    for (const order of restores) {
      try {
        const book = await send(order);
        if (!book) continue;
        done.push(book);
        const { records, own, links, lost, handTo } = book;
        log(`[lost] restored ${records} record(s) (${own} the agent’s own) and ${links} link(s) from ${lost} to ${handTo} (${why})`);
      } catch (error) {
        log(`[lost] restore for ${order.handTo} not sent: ${reasonOf(error)}`);
      }
    }
    if (done.length || !last) last = { at: new Date(app.now()).toISOString(), done };
    return { ok: true, done };
  }

  return {
    isRestoring: () => isRunning,
    last: () => last,
    async restoreNow(why) {
      if (isRunning) return { ok: false, busy: true };
      isRunning = true;
      try {
        return await pass(why);
      } catch (error) {
        const reason = reasonOf(error);
        if (!/unknown|not an active member/i.test(reason)) log(`[lost] restore pass failed: ${reason}`);
        return { ok: false, error: reason };
      } finally {
        isRunning = false;
      }
    },
  };
}
