// The record of a Work Zone, and what its owner and its reader change on it.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { NOTIFY, type Mark, type Notify, type WorkZone } from '#zones/hub/shared/work-zone.ts';
import '../shared/targets/targets.ts';
import { lensFromRole, notifyOf, personKey } from '../shared/rules.ts';
import type { WorkZones } from './door.ts';

const mostTodos = 200;
const mostProposals = 100;

/** `td-` or `pr-`, the time and a few random characters. */
export function stampedId(prefix: string, now: number): string {
  return prefix + now.toString(36) + Math.random().toString(36).slice(2, 6).padEnd(4, '0');
}

export function dayOf(text: unknown): string {
  return /^\d{4}-\d{2}-\d{2}$/.test(String(text ?? '')) ? String(text) : '';
}

function without<Value>(map: { [key: string]: Value } = {}, key: string): { [key: string]: Value } {
  return Object.fromEntries(Object.entries(map).filter(([one]) => one !== key));
}

/**
 * In place: two accounts that were merged are one on the page, with what was said of either. One that comes to be on it and kept off
 * it at once is on it; where an older page names one that was left out, that stays off.
 */
export function joinAccounts(zone: Partial<WorkZone>, previous: Partial<WorkZone> | undefined): void {
  const { accounts = [], excluded = [] } = zone;
  const byId = Map.groupBy(accounts, ({ cid }) => cid);
  if (byId.size < accounts.length)
    zone.accounts = [...byId.values()].map((same) => Object.assign({}, ...same.map((one) => onlyFilled(one))));
  const wasBoth = (cid: string): boolean =>
    !previous || Boolean(previous.excluded?.includes(cid) && previous.accounts?.some((one) => one.cid === cid));
  if (excluded.some((cid) => byId.has(cid))) zone.excluded = excluded.filter((cid) => !byId.has(cid) || wasBoth(cid));
  spareHeirs(zone, previous);
}

/** In place: whoever took a doublet off the page, or archived it, did not mean the account beside it that it is merged into. */
function spareHeirs(zone: Partial<WorkZone>, { accounts, snap = {}, ...previous }: Partial<WorkZone> = {}): void {
  const wasOn = (cid: string): boolean => Object.hasOwn(snap, cid) || Boolean(accounts?.some((one) => one.cid === cid));
  const spared = (before: readonly string[], now: readonly string[]): string[] =>
    // Only a merge puts one id in the place of another.
    before.every((cid) => now.includes(cid)) ? [] : now.filter((cid) => !before.includes(cid) && wasOn(cid));
  const { excluded = [], archived = {} } = zone;
  const backOn = spared(previous.excluded ?? [], excluded);
  if (backOn.length) zone.excluded = excluded.filter((cid) => !backOn.includes(cid));
  for (const cid of spared(Object.keys(previous.archived ?? {}), Object.keys(archived))) zone.archived = without(zone.archived, cid);
}

type Operations = Omit<WorkZones, 'accountsOf' | 'list' | 'titleFor' | 'share' | 'setup' | 'compose' | 'publish' | 'notify' | 'refresh'>;

export function makeRecord(app: App): Operations {
  const { store } = app;
  const isoNow = (): string => new Date(app.now()).toISOString();
  const markBy = (by: string): Mark => ({ by: cut(by, 90), at: isoNow() });
  /** The table is small, and a look without a wait lets no second record be made for one reader. */
  const where = (field: 'email' | 'roomId', value: string): WorkZone | undefined => {
    const row = value && store.findLite('work_zone', [field]).find((one) => one[field] === value);
    return (row && store.get('work_zone', row.id)) || undefined;
  };
  const get = (id: string): WorkZone | undefined => store.get('work_zone', id) ?? undefined;
  const find = (email: string): WorkZone | undefined => where('email', personKey(email));

  async function change({ id }: Pick<WorkZone, 'id'>, make: (now: WorkZone) => Partial<WorkZone>): Promise<WorkZone> {
    const now = get(id);
    const changed = now && (await store.patch('work_zone', id, make(now)));
    if (!changed) throw new Refusal('This Work Zone is not on file any more.');
    return changed;
  }

  const addAccounts: Operations['addAccounts'] = async (zone, cids, { tell, forYou, by, target } = {}) => {
    const wanted = new Set(cids);
    const { accounts } = await change(zone, (now) => {
      const rows = new Map(now.accounts.map((row) => [row.cid, row]));
      for (const cid of wanted) {
        const row = { ...(rows.get(cid) ?? { cid, addedAt: isoNow() }) };
        if (tell !== undefined) row.tell = cut(tell, 600);
        if (forYou !== undefined) row.forYou = cut(forYou, 4000);
        if (by) row.by = cut(by, 90);
        if (target) row.target = true;
        rows.set(cid, row);
      }
      return { accounts: [...rows.values()], excluded: now.excluded.filter((id) => !wanted.has(id)) };
    });
    return accounts.filter(({ cid }) => wanted.has(cid));
  };

  const removeAccounts: Operations['removeAccounts'] = async (zone, cids) => {
    const gone = new Set(cids);
    const left = <Value>(map: { [cid: string]: Value } = {}): { [cid: string]: Value } =>
      Object.fromEntries(Object.entries(map).filter(([cid]) => !gone.has(cid)));
    // One that is put on the page again later stands there as a new one would.
    await change(zone, ({ accounts, excluded, targets, archived }) => ({
      accounts: accounts.filter(({ cid }) => !gone.has(cid)),
      excluded: [...new Set([...excluded, ...gone])],
      targets: left(targets),
      archived: left(archived),
    }));
  };

  return {
    find,
    get,
    byRoom: (roomId) => where('roomId', roomId),
    all: () => store.getAll('work_zone'),
    change,

    async upsert({ email: given, name, title, role, org, outside, lens, demo, windowDays, includeInternal }) {
      const email = personKey(given);
      if (email.indexOf('@') < 1) throw new Refusal('a reader needs an email address');
      const before = find(email) ?? {
        id: newId('Work'),
        email,
        accounts: [],
        excluded: [],
        filter: { accountTeam: true },
        windowDays: 90,
        includeInternal: false,
      };
      const zone: WorkZone = { ...before };
      if (name?.trim()) zone.name = cut(name.trim(), 90);
      if (title?.trim()) zone.title = cut(title.trim(), 90);
      if (role?.trim()) zone.role = cut(role.trim(), 24);
      if (org?.trim()) zone.org = cut(org.trim(), 90);
      if (outside !== undefined) zone.outside = outside;
      if (demo === 'sales') Object.assign(zone, { demo, notify: 'off' });
      if (lens !== undefined) zone.lens = lens === 'manager' ? 'manager' : lensFromRole(role || zone.role, zone.outside);
      if (windowDays !== undefined) zone.windowDays = Math.min(365, Math.max(7, Math.floor(windowDays) || 90));
      if (includeInternal !== undefined) zone.includeInternal = includeInternal;
      return store.put('work_zone', zone);
    },

    addAccounts,
    async addAccount(zone, cid, options) {
      if (!cid) throw new Refusal('accountId required');
      return (await addAccounts(zone, [cid], options))[0]!;
    },
    removeAccounts,
    removeAccount: (zone, cid) => removeAccounts(zone, [cid]),
    async archive(zone, cid, by, on) {
      if (!cid) return;
      await change(zone, ({ archived }) => ({ archived: on ? { ...archived, [cid]: markBy(by) } : without(archived, cid) }));
    },

    async addTodo(zone, { text, due, cid, by, key }) {
      const id = stampedId('td-', app.now());
      const item = { id, text: cut(text, 200), due: dayOf(due), cid: cut(cid, 48), by: cut(by, 90), at: isoNow(), done: false };
      await change(zone, ({ todos = [] }) => ({ todos: [...todos, { ...item, ...(key && { key: cut(key, 64) }) }].slice(-mostTodos) }));
      return id;
    },
    async acceptTask(zone, taskId, by, on) {
      const id = cut(taskId, 48).replace(/^task:/, '');
      if (!id) return;
      await change(zone, ({ accepted, declined }) => {
        const [taken, refused] = [without(accepted, id), without(declined, id)];
        return on
          ? { accepted: { ...taken, [id]: markBy(by) }, declined: refused }
          : { accepted: taken, declined: { ...refused, [id]: markBy(by) } };
      });
    },
    async addProposal(zone, { key, cid, oppId, deal, stage, closeDate, note, by, taskId }) {
      const id = stampedId('pr-', app.now());
      const proposal = {
        id,
        key: cut(key, 64),
        cid: cut(cid, 48),
        oppId: cut(oppId, 48),
        deal: cut(deal, 120),
        stage: cut(stage, 40),
        closeDate: dayOf(closeDate),
        note: cut(note, 300),
        by: cut(by, 90),
        at: isoNow(),
        ...(taskId && { taskId }),
        status: 'open' as const,
      };
      await change(zone, ({ proposals = [] }) => ({ proposals: [...proposals, proposal].slice(-mostProposals) }));
      return id;
    },
    async setNotify(zone, mode) {
      if (!(NOTIFY as readonly string[]).includes(mode)) throw new Refusal('Choose updates, daily or off.');
      // What changed while no mail went is old news; and the demonstration page never mails.
      const changed = await change(zone, ({ notify, demo, updatesFrom }) => ({
        notify: demo ? 'off' : (mode as Notify),
        updatesFrom: notify === 'off' && mode !== 'off' ? isoNow() : updatesFrom,
      }));
      return notifyOf(changed);
    },
  };
}
