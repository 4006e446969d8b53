// What becomes of the computer of a deactivated seat. Such a computer can't prove a membership any more, and under its App Lock
// not even its address; so it asks with its install id, and reports by the value that it was given then.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { Deactivated, Level, OffboardAnswer, OffboardState } from '#team/policy/shared/leaving.ts';
import type { Caller } from '../callers.ts';
import { forAnyone, forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { orgId } from './joining.ts';
import { hubOrAdministrator, organizationWith, type Active } from './store.ts';

const path = cloudPaths.organizationUrl;

export const leavingTables = `
  CREATE TABLE IF NOT EXISTS organization_offboard (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, level TEXT NOT NULL, state TEXT NOT NULL DEFAULT '', by TEXT NOT NULL,
    nonce TEXT NOT NULL UNIQUE, at INTEGER NOT NULL, backup TEXT NOT NULL DEFAULT '', PRIMARY KEY (orgId, installId));
  CREATE INDEX IF NOT EXISTS organization_offboard_install ON organization_offboard (installId);`;

export interface OffboardRow {
  orgId: string;
  installId: string;
  level: Level;
  state: OffboardState | '';
  by: string;
  nonce: string;
  at: number;
  backup: string;
}

/**
 * Whether a seat is that of the computer which asks under this address. Install ids are no secret: anybody could take a seat with
 * somebody else's in an organization of their own, and have their computer erased. One whose address was never verified is taken
 * at its id.
 */
export function isOwnSeat({ db }: Cloud, seat: Caller, email: string): boolean {
  const sql = `SELECT 1 FROM callers AS asking WHERE email = @email AND installId = @installId AND email <> @seat AND NOT EXISTS (
    SELECT 1 FROM transport_moved AS moved WHERE moved.installId = asking.installId
      AND (moved.email, was) IN (VALUES (asking.email, @seat), (@seat, asking.email)))`;
  return !db.prepare(sql).get({ email, seat: seat.email, installId: seat.installId });
}

/** The newest mark of a computer, whichever organization left it. */
export function markOf(cloud: Cloud, { installId, email }: Caller): OffboardRow | undefined {
  const sql = `SELECT mark.*, email FROM organization_offboard AS mark JOIN organization_members USING (orgId, installId)
    WHERE installId = ? ORDER BY at DESC`;
  const marks = cloud.db.prepare<[string], OffboardRow & Caller>(sql).all(installId);
  return marks.find((seat) => isOwnSeat(cloud, seat, email));
}
export function marksOf({ db }: Cloud, id: string): OffboardRow[] {
  return db.prepare<[string], OffboardRow>('SELECT * FROM organization_offboard WHERE orgId = ? ORDER BY at DESC').all(id);
}

/** Notes how the app of a deactivated seat is to end: at the level that holds now. */
export function deactivated({ db, now }: Cloud, { org, self }: Active, installId: string, level: Level): void {
  db.prepare(
    `INSERT INTO organization_offboard (orgId, installId, level, by, nonce, at) VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (orgId, installId) DO NOTHING`,
  ).run(org.id, installId, level, self.name || self.email, randomBytes(18).toString('base64url'), now());
}
/** Lets the app of that seat open again; true when it had erased itself. */
export function released({ db }: Cloud, id: string, installId: string): boolean {
  const gone = db
    .prepare<[string, string], OffboardRow>('DELETE FROM organization_offboard WHERE orgId = ? AND installId = ? RETURNING *')
    .get(id, installId);
  return gone?.state === 'erased';
}

/** What an install is told that asks whether its seat stands. */
export function offboardAnswer(cloud: Cloud, asking: Caller): OffboardAnswer {
  const mark = markOf(cloud, asking);
  // Whoever has this id now is a computer on which the erased one's backup was restored.
  if (!mark || mark.state === 'erased') return { offboard: false };
  const { level, by, nonce, orgId: org } = mark;
  return { offboard: true, level, by, nonce, org, orgName: organizationWith(cloud, 'id', org)?.name ?? '' };
}

interface Done {
  nonce: string;
  state: OffboardState | '';
  backup: string;
}
function acknowledge(done: Done, { db }: Cloud): object {
  const { changes } = db
    .prepare(`UPDATE organization_offboard SET state = @state, backup = iif(@backup = '', backup, @backup) WHERE nonce = @nonce`)
    .run(done);
  if (!changes) throw new Refusal(404, 'There is no such order any more.');
  return { ok: true };
}

export function deactivatedOf(cloud: Cloud, { org, members }: Active): Deactivated[] {
  return marksOf(cloud, org.id).map(({ installId, level, state, at, backup }) => {
    const { name = '', email = '' } = members.find((member) => member.installId === installId) ?? {};
    return { installId, name, email, level, state, at, ...(backup && { backup }) };
  });
}

/** The id of the computer that asks, and the address that it reads. */
export const asking: Shape<Caller> = { installId: z.string().min(1).max(100), email: z.string().default('').transform(plainAddress) };

export const leaving: Endpoint[] = [
  forAnyone(operation(path, 'installOffboardCheck'), asking, (sent, cloud) => {
    return { ok: true, ...offboardAnswer(cloud, sent) };
  }),
  forAnyone(
    operation(path, 'installOffboardAck'),
    {
      nonce: z.string().min(10).max(60),
      state: z.enum(['', 'locked', 'purged', 'waiting-backup', 'erased']),
      backup: z.string().max(1200).default(''),
    },
    acknowledge,
  ),
  forInstalls(
    operation(path, 'orgOffboard'),
    { orgId, member: z.string().min(1).max(100), release: z.literal(true) },
    (sent, cloud, caller: Caller) => {
      const { org } = hubOrAdministrator(cloud, sent.orgId, caller);
      return { ok: true, erased: released(cloud, org.id, sent.member) };
    },
  ),
];
