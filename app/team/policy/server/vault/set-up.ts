// How the hub or an administrator sets up the organization's backups, and changes their rules.
import type { App } from '#core/server/app.ts';
import type { Refused } from '#core/shared/route.ts';
import { _tsEncrypt } from '#team/organization/server/door.ts';
import { _tsCallOrgOp } from '#team/sync/server/door.ts';
import type { Bucket, NewRecoveryKey, SentVault, SetupConfirmed, VaultPolicy } from '../../shared/vault.ts';
import { sso } from '../sso/sso.ts';
import { fingerprint, newKey, recoveryCode, type KeyPair } from './crypto.ts';
import { cut, no, normPolicy, standing, usualHours } from './rules.ts';
import { okConfig, putText } from './s3-put.ts';

const setupMs = 30 * 60_000;

export const MUST =
  'Save this recovery key now. It is the only way to open your organization’s backups on a new computer. zovira does not have it and cannot recover it. If it is lost and every computer that holds the key is lost, every backup is unrecoverable, permanently. Put it in your company’s password manager and keep a printed copy somewhere safe.';

const notYours = 'The hub or an org admin sets up the organization’s backups.';

const groupOf = (text: string): string => text.toUpperCase().replace(/[^A-Z0-9]/g, '');

interface Pending extends KeyPair {
  at: number;
  recoveryKey: string;
}

/** Both changes give a refusal, or nothing once the organization has taken them; what fails on the way they throw. */
export interface VaultSetup {
  /** Whether a recovery key was shown that waits to be confirmed. */
  isPending(): boolean;
  begin(): NewRecoveryKey | Refused;
  confirm(sent: SetupConfirmed): Promise<Refused | undefined>;
  change(sent: Partial<SetupConfirmed>): Promise<Refused | undefined>;
}

/** The settings of a bucket that took a test file, sealed for the members. */
async function tried(app: App, typed: Partial<Bucket>): Promise<{ s3: string; bucket: string }> {
  const { orgSyncOrgId = '', orgSyncKey = '' } = app.loadConfig();
  const { cfg, error } = okConfig(typed);
  if (!cfg) throw new Error(error);
  const text = `zovira can write to this bucket. ${new Date(app.now()).toISOString()}`;
  const name = `zovira-vault-check/${orgSyncOrgId.slice(0, 80)}.txt`;
  const put = await putText(cfg, name, text, { fetch: app.fetch, now: app.now() });
  if (!put.ok) throw new Error(`The bucket did not take a test file. ${put.error}`);
  return { s3: _tsEncrypt(cfg, orgSyncKey), bucket: cfg.bucket };
}

/** Has the organization take the policy; gives it as it then stands. */
async function send(app: App, vault: SentVault, more: object = {}): Promise<VaultPolicy | undefined> {
  const sent = { op: 'orgPolicySet', orgId: app.loadConfig().orgSyncOrgId, vault, ...more };
  const answer = await _tsCallOrgOp<{ policy?: { vault?: SentVault } }>(app, 'Change the rules of your organization’s backups', sent);
  return normPolicy(answer.policy?.vault ?? vault);
}

export function makeSetup(app: App): VaultSetup {
  let pending: Pending | undefined;
  const isPending = (): boolean => pending !== undefined && app.now() - pending.at < setupMs;
  const here = (): ReturnType<typeof standing> => standing(app.loadConfig(), app.now());

  return {
    isPending,
    begin() {
      const { inOrg, canEdit } = here();
      if (!inOrg) return no('This computer is not in an organization with Dave Ridu.');
      if (!canEdit) return no(notYours);
      const pair = newKey();
      pending = { ...pair, at: app.now(), recoveryKey: recoveryCode(pair.privateKey) };
      return { ok: true, recoveryKey: pending.recoveryKey, fingerprint: fingerprint(pair.publicKey), must: MUST };
    },
    async confirm({ typed, understood, s3: given = {}, required, everyHours, localBackups, rekey }) {
      const setup = pending;
      if (!setup || !isPending()) return no('Start again: the key shown earlier was not kept.');
      if (!here().canEdit) return no(notYours);
      if (understood !== true) return no('Tick the box: zovira cannot recover this key for you.');
      if (groupOf(cut(typed, 40)) !== setup.recoveryKey.split('-').at(-1))
        return no('That is not the last group of the recovery key. Check what you saved against the key on screen.');
      const { publicKey, privateKey } = setup;
      const { s3, bucket } = await tried(app, given);
      const rules = { required: required === true, everyHours: everyHours || usualHours, localBackups: localBackups ?? 'allow' };
      const orgVault = await send(app, { publicKey, s3, ...rules }, { vaultRekey: rekey === true });
      await app.saveConfig({ vaultKey: privateKey, orgVault });
      if (pending === setup) pending = undefined;
      app.log(`[vault] set up: key ${fingerprint(publicKey)}, bucket ${bucket}`);
      return undefined;
    },
    async change({ s3: given, required, everyHours, localBackups }) {
      // The policy is sent whole: what another administrator changed of it since the last look stays.
      await app.use(sso).refresh();
      const stored = normPolicy(app.loadConfig().orgVault);
      if (!stored) return no('Set up the organization’s backups first.');
      if (!here().canEdit) return no('The hub or an org admin changes this.');
      const orgVault = await send(app, {
        publicKey: stored.publicKey,
        s3: given?.bucket?.trim() ? (await tried(app, given)).s3 : stored.s3,
        required: required ?? stored.required,
        everyHours: everyHours || stored.everyHours,
        localBackups: localBackups ?? stored.localBackups,
      });
      await app.saveConfig({ orgVault });
      return undefined;
    },
  };
}
