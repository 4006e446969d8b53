import { setTimeout as sleep } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { AnyRecord, Table, TableName } from '#core/shared/records.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { ownNames } from '#core/shared/self.ts';
import type { Audience, Clock, RecordChange, SyncLogRow } from '../shared/record-sync.ts';
import type { SideOf } from './accounts.ts';
import type { OrgMember } from './org-function.ts';
import type { RecordCycles } from './records/cycles.ts';
import type { RecSyncView } from './view.ts';

export { _orgFnCall, _tsCallOrgOp, OrgRefusal, type OrgAnswer, type OrgMember } from './org-function.ts';

export { writeEach } from './records/write-each.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** The contacts whom a pack's record is about, beside those whom its fields name: it reaches no colleague whom they don't. */
    clients?(type: string, record: AnyRecord, app: App): readonly string[];
    /**
     * Types whose records reach colleagues also where they name a person who is kept to oneself: by the field that points at
     * the person, what else stays behind then.
     */
    leftOut?: { readonly [type: string]: { readonly [field: string]: readonly string[] } };
    /**
     * Lists and answers of which nothing may be lost where two colleagues wrote without knowing of one another, by type and field.
     * Gives the user's own with what is new in the colleague's since then; `record` is the user's.
     */
    keptLists?: {
      readonly [type: string]: { readonly [field: string]: (own: unknown, theirs: unknown, since: number, record: AnyRecord) => unknown };
    };
  }
}

/** What tells who looks after a record. */
export interface Kept {
  owner?: unknown;
  syncedFromInstall?: unknown;
}
export interface Teammates {
  /** The name of the person behind an install id; empty when nobody knows it. */
  _fcNameOf(installId: string): Promise<string>;
  /** The members of the user's organization, by install. Its rules are brought into the settings along with them. */
  members(fresh?: boolean): Promise<Record<string, OrgMember>>;
  /** The same without a wait, as they were last read. */
  knownMembers(): Record<string, OrgMember>;
  /** The user's own installs as they were then, this one among them: what another computer of theirs sent was done by no colleague. */
  ownInstalls(): ReadonlySet<string>;
  /**
   * Whether this computer acts on a record by itself, as rules and agents do: of all that have it, one does. That is its owner's,
   * where they are a colleague who uses the app, else the one it was made on.
   */
  looksAfter(record: Kept): boolean;
  /** Whether a record is another member's to look after. What somebody had who left, with nobody in their place, is everybody's. */
  isColleagues(record: Kept): boolean;
  /** The install of another member who goes by a name or an address. */
  colleague(called: unknown): string | undefined;
  /** The same with all of their computers. */
  installsNamed(called: unknown): string[];
  /** All the computers of whoever works at one. */
  computersOf(installId: string): readonly string[];
  /** Whether somebody in the organization reports to this user. */
  isManager(): boolean;
  /** Whether an address is only of members whose seats were deactivated: nothing new is for them, until they have one again. */
  hasLeft(address: string): boolean;
  /** Whether the organization called this user an administrator then. */
  isAdmin(): boolean;
  /** Lets go of them: this install left. */
  forget(): void;
}
export const teammates: Service<Teammates> = service('teammates');

/** Tells what the user made, on any of their computers, from what a colleague made, as far as that is known. */
export function ownOnes({ use }: Pick<App, 'use'>): (record: { syncedFromInstall?: unknown }) => boolean {
  const own = use(teammates).ownInstalls();
  return ({ syncedFromInstall }) => !syncedFromInstall || own.has(String(syncedFromInstall));
}

/** What the user goes by, as `comparable` gives it. */
function ownCalls({ loadConfig }: Pick<App, 'loadConfig'>): ReadonlySet<string> {
  const config = loadConfig();
  return new Set([...ownNames(config), config.userEmail].map(comparable).filter(Boolean));
}

/** Tells what the user has to do: their own tasks, and those that a colleague gave them by name. */
export function ownTasks(app: Pick<App, 'use' | 'loadConfig'>): (task: { syncedFromInstall?: unknown; assignee?: unknown }) => boolean {
  const [isOwn, called] = [ownOnes(app), ownCalls(app)];
  return (task) => isOwn(task) || called.has(comparable(task.assignee));
}

/** Tells who does a task of the user's in their place, as "for Dana Ruiz"; empty where they do it themselves. */
export function doneByOther(app: Pick<App, 'loadConfig'>): (task: { assignee?: unknown }) => string {
  const called = ownCalls(app);
  return ({ assignee }) => (comparable(assignee) && !called.has(comparable(assignee)) ? `for ${String(assignee).trim()}` : '');
}

async function keptIn({ store }: Pick<App, 'store'>, tables: readonly Table[]): Promise<ReadonlySet<string>> {
  const kept = await Promise.all(tables.map((table) => store.find(table, { teamSyncOff: true })));
  return new Set(kept.flat().map(({ id }) => id));
}
/** The accounts that the user keeps to themselves: colleagues get nothing of them by itself. */
export const keptAccounts = (app: Pick<App, 'store'>): Promise<ReadonlySet<string>> => keptIn(app, ['company', 'partner']);
/** The same with the people and deals that are kept, wherever they are. */
export const keptRecords = (app: Pick<App, 'store'>): Promise<ReadonlySet<string>> =>
  keptIn(app, ['company', 'partner', 'contact', 'lead', 'opportunity']);

/** What a cycle did, why there was nothing that it may do, or what failed. */
export type Cycle<Done> = ({ ok: true } & Done) | { ok: false; skipped?: string; error?: string };

type Begun<Done> = Cycle<Done> & { busy?: boolean };

/** Runs a cycle for somebody who waits for it: one that is under way began before their last change, so it goes first. */
export async function afterOther<Done>(cycle: () => Promise<Begun<Done>>, patienceMs: number = Infinity): Promise<Begun<Done>> {
  const until = performance.now() + patienceMs;
  let done = await cycle();
  while (done.busy && performance.now() < until) {
    await sleep(250);
    done = await cycle();
  }
  return done;
}

/** The team journal. Its timers do all of this by themselves; buttons ask for it at once. */
export interface TeamJournal {
  /** Sends the work-side events that have not left yet. */
  push(): Promise<Begun<{ pushed: number }>>;
  /** Takes the organization's new events into the team feed, where this install is the hub. */
  pullAsHub(): Promise<Begun<{ applied: number; undecryptable: number }>>;
  /** The same where it is a member's. */
  _tsCorpCycle(): Promise<Begun<{ applied: number; undecryptable: number }>>;
}
export const teamJournal: Service<TeamJournal> = service('the team journal');

export interface OrgRecords {
  /** Erases what the organization shared with this install, and unpairs it; what was made here stays. */
  _rsPurgeOrgData(reason?: string): Promise<{ ok: true; records: number; org: string } | Refused>;
  /** A service says that this install is no member of its organization any more; `where` is what asked. Never fails. */
  _rsOnNotMember(where: string): Promise<void>;
}
export const orgRecords: Service<OrgRecords> = service('the records shared in the organization');

/** Whether the organization keeps its data on this install for now, though it is no member any more. */
export const purgeHold: Service<{ holdPurge(): Promise<boolean> }> = service('the hold on erasing');

/** What the organization asks of this computer: read anew from its service, or lifted where this install is paired with none. */
export const orgRules: Service<{ refresh(): Promise<void> }> = service('the rules of the organization');

/** What else may hand records over to an install of the organization. */
export interface RecordSync {
  cfg(): RecSyncView;
  sideMap(): Promise<SideOf>;
  syncableTypes(): TableName[];
  MAIL: readonly TableName[];
  /** Nobody for what is its maker's alone, such as what is still to be done. */
  audOf(type: string, record: AnyRecord): Audience;
  /** The colleague who was given a task that never reaches them, for they don't have what it is about; empty for any other task. */
  missedBy(task: object): string;
  sideOk(type: string, record: AnyRecord, sideOf?: SideOf): boolean;
  clockGet(type: string, id: string): Clock | null;
  fieldOk(field: string, value: unknown): boolean;
  /** A record as somebody gets it whom the user gives it by hand: without its client, and without what is for the user's own side. */
  forOthers(type: string, record: Fields): Fields;
  /** One with a `qid` of its own is kept apart from ordinary changes. */
  queue(change: RecordChange): void;
  pushCycle: RecordCycles['_rsPushCycle'];
  pullCycle: RecordCycles['_rsPullCycle'];
  syncLog(kind: SyncLogRow['kind'], text: string, extra?: { root?: string; err?: boolean; n?: number }): Promise<void>;
}
export const recordSync: Service<RecordSync> = service('record sync');
