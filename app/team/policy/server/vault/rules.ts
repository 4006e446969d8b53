/** The rules of an organization's backups, and how this computer stands to them. */
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import type { OrgSec } from '../../shared/sso.ts';
import type { SentVault, VaultPolicy, VaultStatus } from '../../shared/vault.ts';
import { fingerprint, publicOf } from './crypto.ts';

export const hourMs = 3_600_000;
export const usualHours = 24;

const hoursOf = (given: unknown): number => Math.min(168, Math.max(1, Math.floor(Number(given) || usualHours)));

/** The policy in its one form; nothing for what holds no key of 32 bytes. */
export function normPolicy(given: unknown): VaultPolicy | undefined {
  const { publicKey, s3, required, everyHours, localBackups } = Object(given) as Partial<Record<keyof SentVault, unknown>>;
  const key = typeof publicKey === 'string' ? Buffer.from(publicKey, 'base64') : Buffer.alloc(0);
  if (key.length !== 32) return undefined;
  const canonical = key.toString('base64');
  return {
    publicKey: canonical,
    fingerprint: fingerprint(canonical),
    s3: String(s3 ?? '')
      .trim()
      .slice(0, 6000),
    required: required === true,
    everyHours: hoursOf(everyHours),
    localBackups: localBackups === 'block' ? 'block' : 'allow',
  };
}

type Standing = Omit<VaultStatus, 'ok' | 'running' | 'pendingSetup'>;
export function standing(config: Config, now: number): Standing {
  const { orgVault, vaultLast, vaultKey, orgSyncOrgId, orgSyncKey, orgSec, orgSyncHub } = config;
  const policy = normPolicy(orgVault);
  const last = vaultLast?.at ?? '';
  return {
    inOrg: Boolean(orgSyncOrgId && orgSyncKey),
    canEdit: (orgSec as OrgSec | undefined)?.canEdit === true || Boolean(orgSyncHub),
    configured: Boolean(policy),
    required: policy?.required ?? false,
    everyHours: policy?.everyHours ?? 0,
    localBlocked: policy?.localBackups === 'block',
    fingerprint: policy?.fingerprint ?? '',
    lastAt: last,
    lastBytes: vaultLast?.bytes ?? 0,
    lastError: (vaultLast?.error ?? '').slice(0, 300),
    // A backup of a day to come was made while the clock was wrong.
    due: Boolean(policy) && (!last || Math.abs(now - Date.parse(last)) >= (policy?.everyHours ?? 0) * hourMs),
    hasKey: Boolean(policy && vaultKey) && publicOfQuietly(vaultKey) === policy?.publicKey,
  };
}
function publicOfQuietly(privateKey: string = ''): string {
  try {
    return publicOf(privateKey);
  } catch {
    return '';
  }
}

export const no = (error: string): Refused => ({ ok: false, error: error.slice(0, 300) });

/** What fails on the way is told as a refusal. */
export async function orRefused<Answer>(work: () => Promise<Answer>): Promise<Answer | Refused> {
  try {
    return await work();
  } catch (error) {
    return no(reasonOf(error) || 'backup failed');
  }
}

export const cut = (text: unknown, most: number): string =>
  String(text ?? '')
    .trim()
    .slice(0, most);
