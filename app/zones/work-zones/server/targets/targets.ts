// What the owner and the readers change on the targets of a Work Zone.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { asksOf, pageAsks, takeLists, type ShownAsk } from '../../shared/targets/reader-lists.ts';
import type { Added, NewTarget } from '../../shared/targets/routes.ts';
import { applyState, cidsOf, contactsFor, isTarget, rowsOf, standingOf, type TargetRow } from '../../shared/targets/targets.ts';
import { ofOwnLife } from '../accounts.ts';
import { workZones, type Composing, type Filing, type ReaderForm, type WorkZones } from '../door.ts';
import { matchNames, MAX_AT_ONCE, namesOf, type Accounts } from './match-names.ts';

export async function accountsOnFile({ store, use }: App): Promise<Accounts> {
  const index = await use(companies).index();
  return {
    allNamed: index.allNamed,
    allAt: index.allAt,
    nameOf(cid) {
      const company = cid ? store.get('company', cid) : null;
      return company ? displayName('company', company) : undefined;
    },
  };
}

export interface Bulk {
  setStates(wzId: string, cids: readonly string[], state: string, by?: string): Promise<number>;
  removeMany(wzId: string, cids: readonly string[]): Promise<number>;
  add(wzId: string, cids: readonly string[]): Promise<Added>;
  create(wzId: string, items: readonly NewTarget[]): Promise<Added & { created: number }>;
  rows(wzId: string): Promise<TargetRow[]>;
  asks(wzId: string): ShownAsk[];
  /** False where there is no such list. */
  askDone(wzId: string, askId: string): Promise<boolean>;
}

export function makeBulk(app: App): Bulk {
  const { store } = app;
  const zones: WorkZones = app.use(workZones);
  const isoNow = (): string => new Date(app.now()).toISOString();

  function zoneOf(id: string): WorkZone {
    const zone = zones.get(id);
    if (!zone) throw new Refusal('that zone is not here');
    return zone;
  }

  async function add(wzId: string, given: readonly string[]): Promise<Added> {
    const zone = zoneOf(wzId);
    const cids = cidsOf(given).filter((cid) => store.get('company', cid));
    const wanted = cids.filter((cid) => !isTarget(zone, cid));
    const own = new Set(await ofOwnLife(app, wanted));
    const fresh = wanted.filter((cid) => !own.has(cid));
    if (fresh.length) await zones.addAccounts(zone, fresh, { target: true, by: ownName(app.loadConfig()) });
    const ownLife = [...own].map((cid) => displayName('company', store.get('company', cid) ?? {}));
    return { added: fresh.length, already: cids.length - wanted.length, ...(ownLife.length && { ownLife }) };
  }

  return {
    add,
    async setStates(wzId, given, state, by = ownName(app.loadConfig())) {
      const zone = { ...zoneOf(wzId) };
      const at = isoNow();
      const changed = cidsOf(given).filter((cid) => applyState(zone, cid, state, by, at)).length;
      if (changed) await zones.change(zone, () => ({ targets: zone.targets }));
      return changed;
    },
    async removeMany(wzId, given) {
      const zone = zoneOf(wzId);
      const gone = cidsOf(given).filter((cid) => isTarget(zone, cid));
      if (gone.length) await zones.removeAccounts(zone, gone);
      return gone.length;
    },
    async create(wzId, items) {
      zoneOf(wzId);
      /** By name: a list may spell a new one in several ways. */
      const made = new Map<string, string>();
      const known: string[] = [];
      const accounts = await accountsOnFile(app);
      const sites = new Map(
        items.flatMap(({ name, website = '' }) => (website.trim() ? [[name.trim().toLowerCase(), website.trim()]] : [])),
      );
      for (const name of namesOf(items.map((item) => item.name))) {
        const due = pause();
        if (due) await due;
        const companyUrl = cut(sites.get(name.toLowerCase()), 200);
        // Somebody may have made it since the names were looked up.
        const { matched } = matchNames(companyUrl ? [companyUrl, name] : [name], accounts);
        if (matched[0]) {
          known.push(matched[0].cid);
          continue;
        }
        const key = _coNameCanon(name) || name;
        if (made.has(key)) continue;
        const id = newId('Comp-');
        await store.put('company', { id, companyName: name, ...(companyUrl && { companyUrl }), source: 'work_zone' });
        made.set(key, id);
      }
      return { ...(await add(wzId, [...made.values(), ...known])), created: made.size };
    },

    async rows(wzId) {
      const zone = zoneOf(wzId);
      const cids = zone.accounts.flatMap(({ cid, target }) => (target ? cid : []));
      const onFile = cids.flatMap((cid): Company | [] => store.get('company', cid) ?? []);
      const deals = cids.length ? await store.findAny('opportunity', { companyId: cids }) : [];
      const byAccount = Map.groupBy(deals, ({ companyId = '' }: Partial<Opportunity>) => companyId);
      return rowsOf(zone, onFile, byAccount);
    },
    asks: (wzId) => asksOf(zoneOf(wzId)),
    async askDone(wzId, askId) {
      const zone = zoneOf(wzId);
      const id = cut(askId, 40);
      if (!zone.targetAsks?.some((list) => list.id === id)) return false;
      await zones.change(zone, ({ targetAsks = [] }) => ({
        targetAsks: targetAsks.map((list) => (list.id === id ? { ...list, status: 'done', doneAt: isoNow() } : list)),
      }));
      return true;
    },
  };
}

function moveTargets(
  cids: readonly string[],
  { fields: { state = '' }, by, at }: ReaderForm,
  { zone: { ...zone }, zones }: Filing,
): unknown {
  const isMoved = cids.filter((cid) => applyState(zone, cid, state, by, at)).length > 0;
  return isMoved && zones.change(zone, () => ({ targets: zone.targets }));
}

export const targetForms: { readonly [title: string]: (form: ReaderForm, filing: Filing) => unknown } = {
  wz_target: (form, filing) => moveTargets([form.fields['accountId'] ?? ''], form, filing),
  wz_targets: (form, filing) => moveTargets(cidsOf(form.fields['ids']?.split(',') ?? []), form, filing),
  async wz_target_list(form, { zone, zones, app }) {
    const accounts = await accountsOnFile(app);
    const count = (names: readonly string[]): ReturnType<Parameters<typeof takeLists>[2]> => {
      const { matched, unsure, unmatched } = matchNames(names.slice(0, MAX_AT_ONCE), accounts);
      return { found: matched.length, unsure: unsure.length, missing: unmatched.length };
    };
    await zones.change(zone, ({ targetAsks }) => {
      const lists = { targetAsks };
      takeLists(lists, [form], count, new Date(app.now()).toISOString());
      return lists;
    });
  },
};

export function showTargets({ zone, accounts, work }: Composing): void {
  for (const { cid, target, row } of accounts) {
    if (!target) continue;
    row.target = standingOf(zone, cid);
    row.contacts = contactsFor(row.contacts ?? [], work.lens, true);
  }
  const lists = pageAsks(zone);
  if (lists.length) work.targetAsks = lists;
}
