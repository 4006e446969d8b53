// When each member's computer was last backed up to the storage of their company. The backups themselves never come here.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { MemberBackup, SentVault } from '#team/policy/shared/vault.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { orgId, text } from './joining.ts';
import { markOf } from './leaving.ts';
import { hubOrAdministrator, membersOf, standingOf, type OrgRow } from './store.ts';

const path = cloudPaths.organizationUrl;
const hourMs = 3_600_000;
/** A computer that is off over a long weekend is not behind yet. */
const graceMs = 72 * hourMs;

export const vaultTables = `
  CREATE TABLE IF NOT EXISTS organization_backups (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, at INTEGER NOT NULL, bytes INTEGER NOT NULL, key TEXT NOT NULL, fp TEXT NOT NULL,
    PRIMARY KEY (orgId, installId));`;

export const sentVault: z.ZodType<SentVault> = z.object({
  publicKey: z.string().refine((key) => Buffer.from(key, 'base64').length === 32, 'That is no key for backups.'),
  s3: z.string().min(1).max(6000),
  required: z.boolean(),
  everyHours: z.number().min(0).max(10_000),
  localBackups: z.enum(['allow', 'block']),
});

/** A new key makes every earlier backup unreadable to who holds only that one, so it never comes by accident. */
export function checkRekey({ db }: Cloud, { id, policy }: OrgRow, vault: SentVault, mayRekey: boolean): void {
  const before = policy.vault?.publicKey;
  if (!before || before === vault.publicKey) return;
  if (!mayRekey)
    throw new Refusal(
      409,
      'Your organization has a backup key already. Enter its recovery key on this computer, or replace the key on purpose.',
    );
  db.prepare('DELETE FROM organization_backups WHERE orgId = ?').run(id);
}

export type Reported = Required<Pick<MemberBackup, 'at' | 'bytes' | 'key'>>;
export function backupsOf({ db }: Cloud, id: string): Map<string, Reported> {
  const rows = db.prepare<[string], Reported & { installId: string }>('SELECT * FROM organization_backups WHERE orgId = ?').all(id);
  return new Map(rows.map(({ installId, at, bytes, key }) => [installId, { at, bytes, key }]));
}
export const isCurrent = ({ now }: Cloud, { policy }: OrgRow, backup: Reported | undefined): boolean =>
  Boolean(backup && policy.vault && Math.abs(now() - backup.at) < Math.max(1, policy.vault.everyHours) * hourMs + graceMs);

type Report = Reported & { orgId: string; fp: string };
function report({ orgId: id, ...sent }: Report, cloud: Cloud, caller: Caller): object {
  const { org, self } = standingOf(cloud, id, caller);
  // Its last backup is what a computer waits for before it erases itself.
  const mayReport = self?.status === 'active' || (self && markOf(cloud, self)?.level === 'erase');
  if (!mayReport) throw new Refusal(403, 'This computer is not an active member of the organization.', { notMember: true });
  cloud.db
    .prepare('INSERT OR REPLACE INTO organization_backups VALUES (@orgId, @installId, @at, @bytes, @key, @fp)')
    .run({ ...sent, orgId: org.id, installId: self.installId });
  return { ok: true };
}

function list(sent: { orgId: string }, cloud: Cloud, caller: Caller): object {
  const { org } = hubOrAdministrator(cloud, sent.orgId, caller);
  const backups = backupsOf(cloud, org.id);
  const members = membersOf(cloud, org.id).filter(({ status }) => status === 'active');
  return {
    ok: true,
    members: members.map(({ installId, name, email }): MemberBackup => {
      const backup = backups.get(installId);
      return { installId, name, seatEmail: email, hub: org.hub === installId, ...backup, current: isCurrent(cloud, org, backup) };
    }),
  };
}

export const memberBackups: Endpoint[] = [
  forInstalls(
    operation(path, 'orgVaultReport'),
    { orgId, at: z.number().int().positive(), bytes: z.number().int().nonnegative(), key: text(1200), fp: text(100) },
    report,
  ),
  forInstalls(operation(path, 'orgVaultList'), { orgId }, list),
];
