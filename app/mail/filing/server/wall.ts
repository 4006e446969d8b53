import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { watchFields } from '#core/server/perf/table-watch.ts';
import type { Store, Write } from '#core/server/store.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { presync } from '#mail/mailbox/shared/account-query.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { _mailAcctSide, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import type { MailRow } from '#mail/mailbox/shared/message.ts';
import { _coSideOf, isSide, showsIn, sideFields, type Sided, type WorkEvidence } from '../shared/wall.ts';

export type SideOf = (companyId: string) => Side | '';

/** A hit of the memory's recall, as far as the wall looks at it. */
export interface MemoryHit {
  companyId?: string;
  kind?: string;
  refId?: string;
}

/** Every side is empty for what stands on both, or is not on file. */
export interface Wall {
  /** The side of one company; for many, take the map. */
  _sideOf(companyId: string): Promise<Side | ''>;
  _wallSideMap(): Promise<SideOf>;
  /** The companies that are not on the work side alone. */
  offWork(): Promise<{ life: string[]; both: string[] }>;
  /** Changes whenever a company may have changed its side. */
  version(): number;
  _zvSideResolver(): Promise<{ coSide: SideOf; mailSide(mail: MailRow, dir: 'in' | 'out'): Side | '' }>;
  /** Companies, contacts, deals and leads on one side, which is work unless another is named; other types are not walled. */
  _wallFilter<Row extends { id: string; companyId?: unknown }>(type: string, records: readonly Row[], side?: string): Promise<Row[]>;
  _memWallHits<Hit extends MemoryHit>(hits: readonly Hit[], mode: string): Promise<Hit[]>;
  /** The account of each mail by its id, for `_spaceKeep`. */
  _emailAcctMap(): Promise<{ get(mailId: string): string | undefined }>;
  noteWrite(write: Write): void;
}

interface Sides {
  byId: LargeMap<Side | ''>;
  life: string[];
  both: string[];
}

const walled = new Set(['company', 'contact', 'opportunity', 'lead']);
const keptForMs = 30 * 60_000;

/** Most companies are work whatever hangs off them: only the others are looked into. */
const dependsOnEvidence = (company: Sided): boolean => !isSide(company.space) && _coSideOf(company) === 'life';

async function evidenceOf(store: Store, companyId: string): Promise<WorkEvidence> {
  const count = async (table: 'contact' | 'opportunity' | 'lead'): Promise<number> => (await store.find(table, { companyId })).length;
  const rules = await store.find('email_rule', { kind: 'partner', companyId });
  return { contacts: await count('contact'), opps: await count('opportunity'), leads: await count('lead'), partner: rules.length > 0 };
}

/** Of some companies, those that have any evidence of work. */
async function atWork(store: Store, among: ReadonlySet<string>): Promise<Set<string>> {
  const found = new Set<string>();
  const note = ({ companyId }: { companyId?: unknown }): void => void (among.has(String(companyId)) && found.add(String(companyId)));
  if (!among.size) return found;
  for (const table of ['contact', 'opportunity', 'lead'] as const) await eachInSteps(await store.findLiteSoon(table, ['companyId']), note);
  (await store.find('email_rule', { kind: 'partner' })).forEach(note);
  return found;
}

async function readSides(store: Store): Promise<Sides> {
  const sides: Sides = { byId: new LargeMap(), life: [], both: [] };
  const open = new Set<string>();
  function place(id: string, side: Side | ''): void {
    sides.byId.set(id, side);
    if (side !== 'work') sides[side || 'both'].push(id);
  }
  await eachInSteps(await store.findLiteSoon('company', sideFields), (company) => {
    if (dependsOnEvidence(company)) open.add(company.id);
    else place(company.id, _coSideOf(company));
  });
  await eachInSteps(await store.findLiteSoon('partner', ['space']), ({ id, space }) => place(id, _coSideOf({ space, isPartner: true })));
  const working = await atWork(store, open);
  await eachInSteps(open, (id) => place(id, working.has(id) ? 'work' : 'life'));
  return sides;
}

async function accountsOf(mails: readonly IndexedMail[]): Promise<LargeMap<string>> {
  const accounts = new LargeMap<string>();
  await eachInSteps(mails, ({ tbl, id, box, pre }) => {
    if (tbl === 'email_send' || !accounts.has(id)) accounts.set(id, pre ? presync : box);
  });
  return accounts;
}

export function makeWall(app: App): Wall {
  const { store, use } = app;
  const under = ['companyId'];
  const watch = watchFields(store, {
    company: sideFields,
    partner: ['space'],
    contact: under,
    opportunity: under,
    lead: under,
    email_rule: ['kind', ...under],
  });
  let kept: { version: number; usedAt: number; sides: Promise<Sides> } | undefined;
  const accounts = new WeakMap<readonly IndexedMail[], Promise<LargeMap<string>>>();
  use(memGuard).register('sides of companies', keptForMs, (idleMs) => {
    if (kept && app.now() - kept.usedAt >= idleMs) kept = undefined;
  });

  function sides(): Promise<Sides> {
    if (kept?.version !== watch.version()) {
      kept = { version: watch.version(), usedAt: 0, sides: readSides(store) };
      kept.sides.catch(() => (kept = undefined));
    }
    kept.usedAt = app.now();
    return kept.sides;
  }
  async function _wallSideMap(): Promise<SideOf> {
    const { byId } = await sides();
    return (companyId) => byId.get(companyId) ?? '';
  }
  async function _zvSideResolver(): ReturnType<Wall['_zvSideResolver']> {
    const config = app.loadConfig();
    return { coSide: await _wallSideMap(), mailSide: (mail, dir) => _mailAcctSide(mail, dir, config) };
  }

  return {
    ...watch,
    _wallSideMap,
    _zvSideResolver,
    async _sideOf(companyId) {
      const partner = store.get('partner', companyId);
      const company = store.get('company', companyId) ?? (partner && { ...partner, isPartner: true });
      return _coSideOf(company, company && dependsOnEvidence(company) ? await evidenceOf(store, companyId) : {});
    },
    async offWork() {
      const { life, both } = await sides();
      return { life, both };
    },
    async _wallFilter(type, records, side) {
      const mode = (side || 'work').toLowerCase();
      if (!isSide(mode) || !walled.has(type) || !records.length) return [...records];
      const sideOf = await _wallSideMap();
      const kept: (typeof records)[number][] = [];
      await eachInSteps(records, (record) => {
        if (record && showsIn(sideOf(type === 'company' ? record.id : String(record.companyId ?? '')), mode)) kept.push(record);
      });
      return kept;
    },
    async _memWallHits(hits, mode) {
      if (!isSide(mode) || !hits.length) return [...hits];
      const { coSide, mailSide } = await _zvSideResolver();
      function sideWithoutCompany({ companyId, kind, refId }: MemoryHit): Side | '' {
        if (kind === 'corp_journal' || companyId === '__org') return 'work';
        const mail = refId && (kind === 'email' || kind === 'email_send') && store.get(kind, refId);
        return mail ? mailSide(mail, kind === 'email' ? 'in' : 'out') : '';
      }
      return hits.filter((hit) => showsIn(coSide(hit.companyId ?? '') || sideWithoutCompany(hit), mode));
    },
    async _emailAcctMap() {
      const mails = await use(mailIndex).mails();
      if (!accounts.has(mails)) accounts.set(mails, accountsOf(mails));
      return accounts.get(mails)!;
    },
  };
}
