// Whoever was erased is known by a hash of each address alone. So nobody who is added again with one is written to by mistake.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Incoming, Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { AddedAgain, Receipt } from '../shared/privacy.ts';
import { emailsOf, isPersonTable, people, type Reachable } from './people.ts';

export interface ErasedAddresses {
  remember(addresses: Iterable<string>, by: Receipt['by']): Promise<void>;
  /** Marks whoever is written with an erased address as not to be contacted, before anything can be sent to them. */
  markAgain(incoming: Incoming): void;
  /** The same for whoever a colleague's computer sends, as a change of this user's: that one hears of it, too. */
  tellAgain(write: Write): void;
  /** Does the same for those who came by another way, and lists all that were added again. */
  check(): Promise<AddedAgain[]>;
  allow(id: string): Promise<{ ok: true } | Reply>;
  /** Who removes the opt-out of a person that was added again has allowed them; else the next check would mark them anew. */
  heedAllowed(write: Write): unknown;
}
export const erasedAddresses: Service<ErasedAddresses> = service('the addresses of people who were erased');

/** The key of an address, from which it can't be read back. */
export const hashOf = (address: string): string => createHash('sha256').update(`zovira erased ${address}`).digest('hex');

const addedAgain = { actor: 'privacy', reason: 'added again after an erase' };

export function makeErasedAddresses(app: App): ErasedAddresses {
  const { store } = app;
  const isoNow = (): string => new Date(app.now()).toISOString();
  let known = { version: -1, at: new Map<string, string>() };
  /** When each address was erased, by its hash. */
  function erasedAt(): ReadonlyMap<string, string> {
    const version = store.tableVersion('privacy_erased');
    if (known.version !== version)
      known = { version, at: new Map(store.findLite('privacy_erased', ['at']).map(({ id, at }) => [id, String(at ?? '')])) };
    return known.at;
  }
  /** The addresses that are new on a person, and were erased. */
  function erasedOn({ table, record, previous }: Pick<Write, 'table' | 'record' | 'previous'>): string[] {
    const erased = isPersonTable(table) && !record['erasedAllowed'] ? erasedAt() : undefined;
    if (!erased?.size) return [];
    const before = previous ? emailsOf(previous) : [];
    return emailsOf(record).filter((address) => !before.includes(address) && erased.has(hashOf(address)));
  }
  const marksOf = (record: AnyRecord, address: string): Partial<AnyRecord> => ({
    doNotContact: true,
    erasedBefore: record['erasedBefore'] || erasedAt().get(hashOf(address)),
  });
  async function forget(addresses: readonly string[]): Promise<void> {
    for (const address of addresses) await store.remove('privacy_erased', hashOf(address), { actor: 'privacy' });
  }

  /** Those on file with an erased address, each with its hash. */
  async function back(): Promise<[Reachable, string][]> {
    const erased = erasedAt();
    const found: [Reachable, string][] = [];
    if (!erased.size) return found;
    await eachInSteps(await app.use(people).all(), (person) => {
      const hash = person.row['erasedAllowed'] ? undefined : person.emails.map(hashOf).find((one) => erased.has(one));
      if (hash) found.push([person, hash]);
    });
    return found;
  }

  async function allow(id: string): Promise<{ ok: true } | Reply> {
    const person = (await app.use(people).all()).find((one) => one.id === id);
    if (!person) return refuse(200, 'Not found.');
    // The check may have marked them since they were read.
    const isMarked = (store.get(person.type, id) as AnyRecord | null)?.['erasedBefore'];
    const marks = { erasedAllowed: isoNow(), ...(isMarked ? { doNotContact: undefined, erasedBefore: undefined } : {}) };
    await store.patch(person.type, id, marks, { actor: 'privacy', reason: 'allowed again after an erase' });
    await forget(person.emails);
    return { ok: true };
  }

  return {
    async remember(addresses, by) {
      const at = isoNow();
      for (const address of addresses) await store.put('privacy_erased', { id: hashOf(address), at, by }, { actor: 'privacy' });
    },
    markAgain(incoming) {
      const [address] = incoming.actor === 'sync' ? [] : erasedOn(incoming);
      if (address) Object.assign(incoming.record, marksOf(incoming.record, address));
    },
    tellAgain(write) {
      const { action, table, record, actor } = write;
      const brought = actor === 'sync' && action !== 'delete' ? erasedOn(write) : [];
      const asked = brought.find((address) => store.get('privacy_erased', hashOf(address))?.by !== 'retention');
      if (asked && isPersonTable(table)) {
        const marks = marksOf(record, asked);
        app.after('a person added again after an erase', 0, () => store.patch(table, record.id, marks, addedAgain));
      } else if (brought.length) {
        // Nobody asked for it, and a colleague still works with them.
        app.after('a person whom a colleague kept', 0, () => forget(brought));
      }
    },
    async check() {
      const again: AddedAgain[] = [];
      for (const [{ type, id, name, emails }, hash] of await back()) {
        // They may have been allowed, or deleted, since they were read.
        const row = store.get(type, id) as AnyRecord | null;
        const at = erasedAt().get(hash);
        if (!row || row['erasedAllowed'] || at === undefined) continue;
        const erasedBefore = String(row['erasedBefore'] || at || isoNow());
        if (!row['doNotContact'] || !row['erasedBefore'])
          await store
            .patch(type, id, { doNotContact: true, erasedBefore }, addedAgain)
            .catch((error: unknown) => app.log(`[privacy] a person added again could not be marked: ${reasonOf(error)}`));
        again.push({ type, id, name, email: emails[0] ?? '', erasedAt: localDayOf(erasedBefore) });
      }
      return again;
    },
    allow,
    heedAllowed({ action, table, record, previous, actor }) {
      const isLifted = previous?.['erasedBefore'] && previous['doNotContact'] && !record['doNotContact'];
      return isLifted && action === 'update' && actor !== 'privacy' && isPersonTable(table) ? allow(record.id) : undefined;
    },
  };
}
