// What becomes of the computer of a deactivated seat. Such a computer can't prove a membership any more, and under its App Lock
// not even its address; so it asks with its install id, and reports by the value that it was given then.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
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

/** The newest mark of an install, whichever organization left it. */
export function markOf({ db }: Cloud, installId: string): OffboardRow | undefined {
  return db.prepare<[string], OffboardRow>('SELECT * FROM organization_offboard WHERE installId = ? ORDER BY at DESC').get(installId);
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
export function offboardAnswer(cloud: Cloud, installId: string): OffboardAnswer {
  const mark = markOf(cloud, installId);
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

export const leaving: Endpoint[] = [
  forAnyone(operation(path, 'installOffboardCheck'), { installId: z.string().min(1).max(100) }, ({ installId }, cloud) => {
    return { ok: true, ...offboardAnswer(cloud, installId) };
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
