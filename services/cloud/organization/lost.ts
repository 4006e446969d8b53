// Computers that an organization marked lost. Each erases itself when it next asks, under its App Lock too, so it asks with its
// install id alone; what it kept goes on at the computer that replaces it.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { manages } from '#team/organization/shared/organization.ts';
import { _e2eEmailKey } from '#team/sharing/server/door.ts';
import type { LeftBehind, LostComputer, RestoreOrder, WipeAnswer } from '#team/policy/shared/lost.ts';
import type { Caller } from '../callers.ts';
import { forAnyone, forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { orgId, whole } from './joining.ts';
import { asking, deactivated, isOwnSeat, offboardAnswer, released } from './leaving.ts';
import { rulesOf } from './sign-in.ts';
import { activeMember, administrator, hubOrAdministrator, isSamePerson, organizationWith, succeed, type Active } from './store.ts';
import { forgetComputer } from '../transport/devices.ts';
import { dropKey } from '../transport/keys.ts';

const path = cloudPaths.organizationUrl;

export const lostTables = `
  CREATE TABLE IF NOT EXISTS organization_lost (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, name TEXT NOT NULL, email TEXT NOT NULL, by TEXT NOT NULL, at INTEGER NOT NULL,
    nonce TEXT NOT NULL UNIQUE, erasedAt INTEGER NOT NULL DEFAULT 0, rows INTEGER NOT NULL DEFAULT 0, files INTEGER NOT NULL DEFAULT 0,
    handTo TEXT NOT NULL DEFAULT '', restoredAt INTEGER NOT NULL DEFAULT 0, records INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (orgId, installId));
  CREATE INDEX IF NOT EXISTS organization_lost_install ON organization_lost (installId);
  CREATE INDEX IF NOT EXISTS organization_lost_heir ON organization_lost (handTo);
  -- What each install leaves for one that may have to replace it. It is sealed with the organization's key, which never comes here.
  CREATE TABLE IF NOT EXISTS organization_kept (orgId TEXT NOT NULL, installId TEXT NOT NULL, kept TEXT NOT NULL, PRIMARY KEY (orgId, installId));`;

interface LostRow extends LostComputer {
  orgId: string;
  nonce: string;
}
const lostOf = ({ db }: Cloud, id: string): LostRow[] =>
  db.prepare<[string], LostRow>('SELECT * FROM organization_lost WHERE orgId = ? ORDER BY at DESC').all(id);

/** Whom a lost computer's records go to from now on, by its install. */
export function heirsOf(cloud: Cloud, id: string): Map<string, string> {
  return new Map(lostOf(cloud, id).flatMap(({ installId, handTo }) => (handTo ? [[installId, handTo]] : [])));
}

/**
 * Whether the caller's computer replaces a lost one of the user with this address, or that very one: it may take over its pages.
 * Those of somebody who works for another organization by now are none of the first one's.
 */
export function isHeirOf({ db }: Cloud, { installId, email }: Caller, owner: string, lost = ''): boolean {
  const sql = `SELECT 1 FROM organization_lost AS lost
    JOIN organization_members AS heir ON heir.orgId = lost.orgId AND heir.installId = lost.handTo
    WHERE lost.handTo = ? AND heir.email = ? AND heir.status = 'active' AND lost.email = ? AND ? IN ('', lost.installId)
      AND NOT EXISTS (SELECT 1 FROM organization_members AS now WHERE now.email = lost.email AND now.orgId <> lost.orgId AND now.status = 'active')`;
  return db.prepare(sql).get(installId, email, owner, lost) !== undefined;
}

/** A seat that is given back after its computer was erased begins anew. */
export function forgetErased({ db }: Cloud, id: string, installId: string): void {
  db.prepare('DELETE FROM organization_lost WHERE orgId = ? AND installId = ? AND erasedAt > 0').run(id, installId);
}

function check({ restoredAt, ...computer }: Caller & { restoredAt: string }, cloud: Cloud): WipeAnswer {
  const sql = 'SELECT * FROM organization_lost WHERE installId = ? AND erasedAt = 0 ORDER BY at DESC';
  const marks = cloud.db.prepare<[string], LostRow>(sql).all(computer.installId);
  const mark = marks.find((seat) => isOwnSeat(cloud, seat, computer.email));
  // A new computer on which the lost one's backup was restored has its id as well.
  if (!mark || Date.parse(restoredAt) > mark.at) return { wipe: false, offboard: offboardAnswer(cloud, computer) };
  const { by, nonce, orgId: org } = mark;
  return { wipe: true, by, nonce, org, orgName: organizationWith(cloud, 'id', org)?.name ?? '' };
}

interface Erased {
  nonce: string;
  erased: number;
  files: number;
}
/** A report on a mark that was taken back meanwhile has nothing to say; its sender needn't repeat it. */
function acknowledge(done: Erased, cloud: Cloud): object {
  const sql = 'UPDATE organization_lost SET erasedAt = @at, rows = @erased, files = @files WHERE nonce = @nonce RETURNING *';
  const erased = cloud.db.prepare<[object], LostRow>(sql).get({ ...done, at: cloud.now() });
  // It may have published its key again since it was marked.
  if (erased) forgetComputer(cloud, erased);
  return { ok: true };
}

interface Marked {
  orgId: string;
  lost: string;
  handTo?: string | undefined;
  cancel?: boolean | undefined;
}
function mark(sent: Marked, cloud: Cloud, caller: Caller): object {
  const standing = administrator(cloud, sent.orgId, caller);
  return sent.cancel ? takeBack(cloud, standing, sent.lost) : markLost(cloud, standing, sent);
}

type Standing = ReturnType<typeof administrator>;

/** A computer that was found is that of a deactivated member. */
function takeBack(cloud: Cloud, standing: Standing, installId: string): object {
  const { id } = standing.org;
  const marked = lostOf(cloud, id).find((one) => one.installId === installId);
  if (!marked) throw new Refusal(404, 'That computer is not marked lost any more.');
  if (marked.erasedAt) throw new Refusal(409, 'That computer has erased itself already.');
  cloud.db.prepare('DELETE FROM organization_lost WHERE nonce = ?').run(marked.nonce);
  deactivated(cloud, standing, installId, rulesOf(cloud, id).security.offboard ?? 'release');
  return { ok: true };
}

/** Ends the seat of a lost computer and orders it to erase itself; `handTo` is the one that takes its place. */
function markLost(cloud: Cloud, { org, members, self }: Standing, { lost, handTo }: Marked): object {
  const { db } = cloud;
  const member = members.find(({ installId }) => installId === lost);
  if (!member) throw new Refusal(404, 'That person is not in your organization any more.');
  if (member === self) throw new Refusal(409, 'You can’t mark the computer lost at which you sit.');
  const heir = members.find(({ installId }) => installId === handTo);
  if (handTo && (heir?.status !== 'active' || heir === member))
    throw new Refusal(409, 'The new computer must be an active member of your organization.');
  const before = lostOf(cloud, org.id).find(({ installId }) => installId === lost);

  db.prepare("UPDATE organization_members SET status = 'inactive' WHERE orgId = ? AND installId = ?").run(org.id, member.installId);
  if (org.hub === member.installId) db.prepare("UPDATE organizations SET hub = '' WHERE id = ?").run(org.id);
  if (heir && isSamePerson(heir, member)) succeed(cloud, { ...org, hub: org.hub === member.installId ? '' : org.hub }, member, heir);
  // The stronger order replaces that of a deactivated seat.
  released(cloud, org.id, member.installId);
  // Whoever was deactivated may work for another organization by now. Their computer holds nothing of this one any more, and isn't erased.
  const isElsewhere = db
    .prepare("SELECT 1 FROM organization_members WHERE installId = ? AND email = ? AND orgId <> ? AND status = 'active'")
    .get(member.installId, member.email, org.id);
  const [at, nonce] = [cloud.now(), randomBytes(18).toString('base64url')];
  db.prepare(
    `INSERT INTO organization_lost (orgId, installId, name, email, by, at, nonce, erasedAt) VALUES (?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (orgId, installId) DO NOTHING`,
  ).run(org.id, member.installId, member.name, member.email, self.name || self.email, at, nonce, isElsewhere ? at : 0);
  // Should it be found, it publishes its key again.
  if (!isElsewhere) dropKey(cloud, _e2eEmailKey(member.email), member.installId);
  if (heir && heir.installId !== before?.handTo) {
    db.prepare('UPDATE organization_lost SET handTo = ?, restoredAt = 0 WHERE orgId = ? AND installId = ?').run(
      heir.installId,
      org.id,
      member.installId,
    );
    if (!isElsewhere) forgetComputer(cloud, member);
  }
  return { ok: true, ...(heir && { handTo: heir.installId }), ...(isElsewhere !== undefined && { kept: true }) };
}

/** Only one install sends: the hub, which holds everyone's records, or an administrator's where there is none. */
const sends = ({ org, self }: Active): boolean => (org.hub ? org.hub === self.installId : manages(self) && !self.it);

function restoresFor(sent: { orgId: string }, cloud: Cloud, caller: Caller): { ok: true; restores: RestoreOrder[] } {
  const standing = activeMember(cloud, sent.orgId, caller);
  const { org, members } = standing;
  const isIn = (id: string): boolean => members.some(({ installId, status }) => installId === id && status === 'active');
  const open = sends(standing) ? lostOf(cloud, org.id).filter(({ handTo, restoredAt }) => handTo && !restoredAt && isIn(handTo)) : [];
  return { ok: true, restores: open.map(({ installId: lost, handTo }) => ({ lost, handTo })) };
}

function restored(sent: { orgId: string; lost: string; records: number; links: number }, cloud: Cloud, caller: Caller): object {
  const standing = activeMember(cloud, sent.orgId, caller);
  if (!sends(standing)) throw new Refusal(403, 'Another computer of your organization sends the records of lost ones.');
  cloud.db
    .prepare('UPDATE organization_lost SET restoredAt = ?, records = ? WHERE orgId = ? AND installId = ?')
    .run(cloud.now(), sent.records, standing.org.id, sent.lost);
  return { ok: true };
}

function keep(sent: { orgId: string; kept: string }, cloud: Cloud, caller: Caller): object {
  const { org, self } = activeMember(cloud, sent.orgId, caller);
  cloud.db.prepare('INSERT OR REPLACE INTO organization_kept VALUES (?, ?, ?)').run(org.id, self.installId, sent.kept);
  return { ok: true };
}

function leftFor(sent: { orgId: string }, cloud: Cloud, caller: Caller): { ok: true; left: LeftBehind[] } {
  const { org, self } = activeMember(cloud, sent.orgId, caller);
  const sql = `SELECT installId AS lost, kept, restoredAt > 0 AS isRestored FROM organization_lost JOIN organization_kept USING (orgId, installId)
    WHERE orgId = ? AND handTo = ?`;
  const left = cloud.db.prepare<[string, string], LeftBehind>(sql).all(org.id, self.installId);
  return { ok: true, left: left.map((one) => ({ ...one, isRestored: Boolean(one.isRestored) })) };
}

const installId = z.string().min(1).max(100);
const count = z.int().nonnegative();

export const lostComputers: Endpoint[] = [
  forAnyone(operation(path, 'installWipeCheck'), { ...asking, restoredAt: z.string().max(40).default('') }, (sent, cloud) => {
    return { ok: true, ...check(sent, cloud) };
  }),
  forAnyone(operation(path, 'installWipeAck'), { nonce: z.string().min(10).max(60), erased: count, files: count }, acknowledge),
  forInstalls(
    operation(path, 'orgLostDevice'),
    { orgId, lost: installId, handTo: installId.optional(), cancel: z.boolean().optional() },
    whole(mark),
  ),
  forInstalls(operation(path, 'orgLostList'), { orgId }, (sent, cloud, caller) => {
    const { org } = hubOrAdministrator(cloud, sent.orgId, caller);
    const lost = lostOf(cloud, org.id).map((row): LostComputer => {
      const { orgId: _, nonce: __, ...told } = row;
      return told;
    });
    return { ok: true, lost };
  }),
  forInstalls(operation(path, 'orgRestoreNext'), { orgId }, restoresFor),
  forInstalls(operation(path, 'orgRestoreDone'), { orgId, lost: installId, records: count, links: count }, restored),
  forInstalls(operation(path, 'orgKeep'), { orgId, kept: z.string().max(900_000) }, keep),
  forInstalls(operation(path, 'orgLeftBehind'), { orgId }, leftFor),
];
