import { setTimeout as pause } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { isGone, keeperNow, type Organization } from '#team/organization/shared/organization.ts';
import { ownOrganization } from '../shared/config.ts';
import type { RecSync } from '../shared/record-sync.ts';
import { transport } from '#team/sharing/server/door.ts';
import { orgRecords, type Kept, type Teammates } from './door.ts';
import { beginSharing } from './records/snapshot.ts';
import { _orgFnCall, type OrgMember } from './org-function.ts';

const readEveryMs = 300_000;
const patienceMs = 3000;
const longest = 90;
const membersKept = 'org_members';

export function makeTeammates(app: App): Teammates {
  let names = new Map<string, string>();
  let members: Record<string, OrgMember> = {};
  /** The installs of everyone who uses the app, by their name and addresses. */
  let installsOf = new Map<string, string[]>();
  let isAdmin = false;
  let readAt = -Infinity;
  /** Which organization's they are. */
  let readOf = '';
  let reading: Promise<void> | undefined;

  const organization = (): string => ownOrganization(app.loadConfig());

  /** What the organization rules for every install, as the settings keep it. */
  async function keepRules({ name: orgName, hub, teams, policy, members: all }: Organization): Promise<void> {
    const { installId = '', orgSyncHub, recSync } = app.loadConfig();
    const rules: Partial<RecSync> = {
      orgName,
      hubInst: hub,
      teams,
      team: teams[installId],
      hubFields: policy.hubFields,
      backupPolicy: policy.backup,
      orgShare: policy.share,
      it: Boolean(all[installId]?.it),
    };
    const isKept = JSON.stringify({ ...recSync, ...rules }) === JSON.stringify(recSync) && Boolean(orgSyncHub) === (hub === installId);
    if (!isKept) await app.saveConfig((now) => ({ orgSyncHub: hub === installId, recSync: { ...now.recSync, ...rules } }));
    // What was written while this computer took no part has yet to leave.
    if (recSync?.it && !rules.it) void beginSharing(app);
  }

  function know(found: typeof members): void {
    members = found;
    installsOf = new Map();
    for (const [id, { name, email, was = [], status, it }] of Object.entries(members))
      for (const called of status === 'inactive' || it ? [] : new Set([name, email, ...was].map(comparable)))
        installsOf.set(called, [...(installsOf.get(called) ?? []), id].toSorted());
    const named = Object.entries(members).flatMap(([id, { name }]) => (shorten(name) ? [[id, shorten(name)] as const] : []));
    if (named.length) names = new Map(named);
  }
  /** A start without a network knows the colleagues of the last time. */
  function recall(): void {
    const kept = app.store.get('sync_state', membersKept);
    if (kept?.members && kept.key === organization()) know(kept.members);
  }
  /** An answer without names leaves those that are known. */
  async function readMembers(): Promise<void> {
    readOf = organization();
    if (!readOf) return void (members = {});
    const answer = await _orgFnCall(app, 'Read the names of the members of your organization', 'get', { orgId: readOf });
    if (!answer.ok) return;
    isAdmin = Boolean(answer.isAdmin);
    know(answer.org?.members ?? {});
    const at = new Date(app.now()).toISOString();
    if (answer.org && JSON.stringify(app.store.get('sync_state', membersKept)?.members) !== JSON.stringify(members))
      await app.store.put('sync_state', { id: membersKept, key: readOf, at, members });
    if (answer.notMember) await app.use(orgRecords)._rsOnNotMember('the list of members');
    if (answer.org && readOf === app.loadConfig().orgSyncOrgId) await keepRules(answer.org);
    if (Object.values(members).some(({ was }) => was)) app.after('the new addresses of colleagues', 0, followAddresses);
  }
  /** Also where they and this user share nothing, their address stands on accounts and pages. */
  async function followAddresses(): Promise<void> {
    const { installId } = app.loadConfig();
    for (const [fromInstallId, { email: fromEmail, was: fromWas }] of Object.entries(members))
      if (fromWas && fromInstallId !== installId) await app.use(transport).follow({ fromEmail, fromInstallId, fromWas });
  }
  async function nameOnCompanies(installId: string): Promise<string> {
    const fields = ['createdByInstallId', 'createdBy'] as const;
    const companies = await app.store.findLiteSoon('company', fields);
    return shorten(companies.find((row) => row.createdByInstallId === installId && row.createdBy)?.createdBy);
  }
  /** A list that could not be read is asked for again by the next call. */
  function lately(fresh = false): Promise<void> | undefined {
    if (fresh || Math.abs(app.now() - readAt) > readEveryMs || readOf !== organization()) {
      readAt = app.now();
      reading = readMembers().catch(() => void (readAt = -Infinity));
    }
    return reading;
  }
  function ownInstalls(): Set<string> {
    void lately();
    const { userEmail = '', installId = '' } = app.loadConfig();
    // One of their computers may know them by a new address already.
    const addressesOf = (id: string): string[] => [members[id]?.email, ...(members[id]?.was ?? [])].map(comparable).filter(Boolean);
    const own = new Set([...addressesOf(installId), comparable(userEmail)].filter(Boolean));
    const isOwn = (id: string): boolean => addressesOf(id).some((one) => own.has(one));
    // Who left and comes back finds a colleague with what they had.
    return new Set([installId, ...Object.keys(members).filter((id) => isOwn(id) && isOwn(keeperNow(members, id)))].filter(Boolean));
  }
  function installsNamed(called: unknown): string[] {
    const theirs = called ? installsOf.get(comparable(called)) : undefined;
    // This is asked for each deal of a book, and most names are nobody's.
    return theirs?.filter((id) => !ownInstalls().has(id)) ?? [];
  }
  /** The install of the owner, where they use the app, else the one that a record was made on. */
  function keeperOf({ owner, syncedFromInstall }: Kept): string {
    const maker = String(syncedFromInstall || app.loadConfig().installId || '');
    const theirs = owner ? (installsOf.get(comparable(owner)) ?? []) : [];
    return theirs.find((id) => id === maker) ?? theirs[0] ?? maker;
  }
  recall();
  return {
    isAdmin: () => isAdmin,
    knownMembers() {
      void lately();
      return members;
    },
    looksAfter(record) {
      void lately();
      return keeperOf(record) === (app.loadConfig().installId ?? '');
    },
    isColleagues(record) {
      const keeper = keeperNow(members, keeperOf(record));
      return keeper !== '' && !ownInstalls().has(keeper) && !isGone(members, keeper);
    },
    colleague: (called) => installsNamed(called)[0],
    installsNamed,
    computersOf: (installId) => installsOf.get(comparable(members[installId]?.email)) ?? [],
    isManager() {
      const own = ownInstalls();
      return Object.values(members).some(({ reportsTo, status }) => status !== 'inactive' && own.has(reportsTo));
    },
    hasLeft(address) {
      void lately();
      const wanted = comparable(address);
      const theirs = Object.values(members).filter(({ email, was = [] }) =>
        [email, ...was].some((one) => wanted !== '' && comparable(one) === wanted),
      );
      return theirs.length > 0 && theirs.every(({ status }) => status === 'inactive');
    },
    ownInstalls,
    async members(fresh) {
      const read = lately(fresh);
      // Those of the last time are better than a long wait for a network that hangs, and one such wait is enough.
      const isKnown = !fresh && Object.keys(members).length > 0;
      const left = Math.max(0, readAt + patienceMs - app.now());
      await (isKnown ? Promise.race([read, pause(left, undefined, { ref: false })]) : read);
      return members;
    },
    forget() {
      [members, installsOf, isAdmin, readAt] = [{}, new Map(), false, -Infinity];
      void app.store.remove('sync_state', membersKept);
    },
    async _fcNameOf(installId) {
      if (!installId) return '';
      await lately();
      return names.get(installId) || nameOnCompanies(installId);
    },
  };
}

function shorten(name: unknown): string {
  return String(name ?? '')
    .trim()
    .slice(0, longest);
}
