import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { heirs } from '#book/records/server/door.ts';
import type { JournalEntry, TeamEntry } from '../../shared/journal.ts';
import type { TeamItem } from '../../shared/streams.ts';
import type { Cycle, TeamJournal } from '../door.ts';
import { decode } from '../open-sealed.ts';
import { nameOfAccount } from '../accounts.ts';
import { newsFor } from '../records/audience.ts';
import { oneAtATime, teamRelay } from '../relay.ts';
import type { Opened } from '../seal.ts';
import { _rsCfg, isFollowed } from '../view.ts';
import { isKeptOff } from './journal.ts';

const entriesAtOnce = 200;

type Pushed = Cycle<{ pushed: number }>;
type Pulled = Cycle<{ applied: number; undecryptable: number }>;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const object = (value: unknown): Record<string, unknown> => (value && typeof value === 'object' ? { ...value } : {});

export const accountKey = (name: string): string => name.trim().toLowerCase();

/** The entry of a wire record, or why there is none. The relay vouches for who wrote it and when. */
export function _tsReadWire(app: App, { id: eid, installId, t, ct }: Omit<TeamItem, 'key'>): TeamEntry | Exclude<Opened, { ok: true }> {
  const opened = decode(app.loadConfig(), ct, installId);
  if (!opened.ok) return opened;
  const { kind, authorEmail, side, entityRef, payload } = object(opened.obj);
  return {
    id: eid,
    eid,
    installId,
    t: Number(t) || 0,
    kind: text(kind),
    authorEmail: text(authorEmail),
    side: text(side),
    entityRef: object(entityRef),
    payload: object(payload),
    account: accountKey(text(object(entityRef)['company'])),
  };
}

export function makeTeamJournal(app: App): TeamJournal {
  const { store, use } = app;
  const isOn = (): boolean => use(_rsCfg)().on && Boolean(app.loadConfig().orgSyncEnabled);
  const off = (): { ok: false; skipped: string } => ({
    ok: false,
    skipped: use(_rsCfg)().paired ? 'Dave Ridu is off on this install' : 'pair this install with your team first',
  });

  function nextEntries(after: number): { n: number; entry: JournalEntry }[] {
    const rows = store.rawAll<{ n: number; data: string }>(
      `SELECT rowid AS n, data FROM journal WHERE ${indexedValue('pushedAt')} = '' AND rowid > ? ORDER BY rowid LIMIT ${entriesAtOnce}`,
      [after],
    );
    return rows.map(({ n, data }) => ({ n, entry: JSON.parse(data) as JournalEntry }));
  }

  /** Whoever has an account is told of it. */
  async function wireOf({
    eid,
    t,
    companyId,
    kind,
    authorEmail,
    entityRef,
    payload,
    side,
    about,
  }: JournalEntry): Promise<TeamItemToSend | null> {
    // Whoever was told may not have the account any more, so everyone hears of a withdrawal. It names nothing.
    const isWithdrawal = kind === 'note_retract';
    const account = accountWith(store, use(heirs)(companyId));
    // Of an account that was deleted since, only the hub and the managers hear.
    const aud = isWithdrawal ? 'org' : account ? newsFor(app, account) : [];
    if (!aud || (!isWithdrawal && account?.record.teamSyncOff) || isKeptOff(app, about)) return null;
    // It may have got another name since, or was merged: readers find its news by that.
    const company = (account && nameOfAccount(app, account.record.id)) || entityRef.company;
    const ct = await use(teamRelay).sealFor(aud, {
      kind,
      authorEmail,
      entityRef: isWithdrawal ? {} : { ...entityRef, company },
      payload,
      side,
    });
    return { id: eid, t, ct: ct ?? '' };
  }

  async function push(): Promise<Pushed> {
    if (!isOn()) return off();
    const { installId } = use(_rsCfg)();
    store.ensureTable('journal');
    let pushed = 0;
    for (let rows = nextEntries(0); rows.length; rows = nextEntries(rows.at(-1)!.n)) {
      const settled: string[] = [];
      const items: TeamItemToSend[] = [];
      for (const { entry } of rows) {
        await pause();
        // Entries of an install that this one was restored from are that one's to send.
        const item = entry.installId === installId ? await wireOf(entry) : null;
        if (item?.ct === '') continue;
        settled.push(entry.id);
        if (item) items.push(item);
      }
      if (items.length) await use(teamRelay).push('journal', items);
      const pushedAt = new Date(app.now()).toISOString();
      for (const id of settled) await store.patch('journal', id, { pushedAt });
      pushed += items.length;
    }
    return { ok: true, pushed };
  }

  async function pull(isHub: boolean): Promise<Pulled> {
    const view = use(_rsCfg)();
    let [applied, undecryptable] = [0, 0];
    let last = store.get('sync_state', 'corp_cursor')?.key ?? '';
    for await (const items of use(teamRelay).pull('journal', last)) {
      for (const item of items) {
        await pause();
        if (!isHub && item.installId !== view.installId && !isFollowed(view, item.installId)) continue;
        const entry = _tsReadWire(app, item);
        if ('eid' in entry) {
          // A withdrawal names no account: it stands with what it withdraws.
          entry.account ||= store.get('corp_journal', text([entry.payload['eids']].flat()[0]))?.account ?? '';
          if (!store.get('corp_journal', entry.eid)) applied += 1;
          await store.put('corp_journal', entry);
        } else if (!('notMine' in entry)) undecryptable += 1;
      }
      if ((store.get('sync_state', 'corp_cursor')?.key ?? '') !== last) break;
      last = items.at(-1)!.key;
      await store.put('sync_state', { id: 'corp_cursor', key: last, at: new Date(app.now()).toISOString() });
    }
    // The table is written in bulk, so its open screens are told once.
    if (applied) app.broadcast({ type: 'data', tables: { corp_journal: applied } });
    return { ok: true, applied, undecryptable };
  }

  const read = oneAtATime(app, 'the team feed', () => pull(use(_rsCfg)().hub));
  return {
    push: oneAtATime(app, 'the team journal', push),
    pullAsHub: async () => {
      if (!isOn()) return off();
      return use(_rsCfg)().hub ? read() : { ok: false, skipped: 'this install is not the hub of your organization' };
    },
    _tsCorpCycle: async () => (use(_rsCfg)().on ? read() : off()),
  };
}
type TeamItemToSend = Omit<TeamItem, 'key' | 'installId'>;
