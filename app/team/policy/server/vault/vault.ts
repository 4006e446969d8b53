// The backups of the members' computers in a bucket that their company owns. Each is sealed here, to a key of which the cloud
// knows the public half alone, so neither the bucket nor the maker of the app can read one.
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { fromHome } from '#core/server/home-folder.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { appVersion } from '#core/server/version.ts';
import type { Config } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import { snapshots } from '#book/backup/server/door.ts';
import { _tsDecrypt, _tsEncrypt } from '#team/organization/server/door.ts';
import { _tsCallOrgOp } from '#team/sync/server/door.ts';
import type { OrgSec } from '../../shared/sso.ts';
import type {
  BackedUp,
  BackupMeta,
  Bucket,
  LastBackup,
  MemberBackup,
  NewRecoveryKey,
  SentVault,
  SetupConfirmed,
  VaultPolicy,
  VaultRules,
  VaultStatus,
} from '../../shared/vault.ts';
import type { OrgVault } from '../door.ts';
import { sso } from '../sso/sso.ts';
import { fingerprint, newKey, openFile, parseRecovery, publicOf, readHeader, recoveryCode, sealFile, type KeyPair } from './crypto.ts';
import { okConfig, putFile, putText, type Put, type PutOptions } from './s3-put.ts';

const hourMs = 3_600_000;
const setupMs = 30 * 60_000;
const startsAfterMs = 30_000;
const usualHours = 24;

export const MUST =
  'Save this recovery key now. It is the only way to open your organization’s backups on a new computer. zovira does not have it and cannot recover it. If it is lost and every computer that holds the key is lost, every backup is unrecoverable, permanently. Put it in your company’s password manager and keep a printed copy somewhere safe.';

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

type Place = Omit<VaultStatus, 'ok' | 'inOrg' | 'canEdit' | 'running' | 'pendingSetup'>;
export function standing({ orgVault, vaultLast, vaultKey }: Config, now: number): Place {
  const policy = normPolicy(orgVault);
  const last = vaultLast?.at ?? '';
  return {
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

const isInOrg = ({ orgSyncOrgId, orgSyncKey }: Config): boolean => Boolean(orgSyncOrgId && orgSyncKey);
const mayEdit = ({ orgSec, orgSyncHub }: Config): boolean => (orgSec as OrgSec | undefined)?.canEdit === true || Boolean(orgSyncHub);
const groupOf = (text: string): string => text.toUpperCase().replace(/[^A-Z0-9]/g, '');
const cut = (text: unknown, most: number): string =>
  String(text ?? '')
    .trim()
    .slice(0, most);

const notYours = 'The hub or an org admin sets up the organization’s backups.';
const no = (error: string): Refused => ({ ok: false, error: error.slice(0, 300) });

interface Pending extends KeyPair {
  at: number;
  recoveryKey: string;
}

export interface Vault extends OrgVault {
  setupBegin(): NewRecoveryKey | Refused;
  setupConfirm(sent: SetupConfirmed): Promise<VaultStatus | Refused>;
  settings(sent: Partial<SetupConfirmed>): Promise<VaultStatus | Refused>;
  importKey(code: string): Promise<VaultStatus | Refused>;
  members(): Promise<{ ok: true; members: MemberBackup[] } | Refused>;
  tick(): Promise<BackedUp | Refused | undefined>;
  open(path: string): Promise<{ ok: true; out: string; meta: BackupMeta } | Refused>;
}

export function makeVault(app: App, tmpDir: string = tmpdir()): Vault {
  const { log } = app;
  const toBucket = (): PutOptions => ({ fetch: app.fetch, now: app.now() });
  let pending: Pending | undefined;
  let running: Promise<BackedUp | Refused> | undefined;
  const isPending = (): boolean => pending !== undefined && app.now() - pending.at < setupMs;

  function status(): VaultStatus {
    const config = app.loadConfig();
    return {
      ok: true,
      inOrg: isInOrg(config),
      canEdit: mayEdit(config),
      running: running !== undefined,
      pendingSetup: isPending(),
      ...standing(config, app.now()),
    };
  }

  async function keep(policy: unknown): Promise<boolean> {
    const next = normPolicy(Object(policy).vault);
    const before = app.loadConfig().orgVault;
    if (JSON.stringify(next) === JSON.stringify(before && normPolicy(before))) return false;
    await app.saveConfig({ orgVault: next });
    // A computer begins without waiting for its next look at the clock.
    if (next) app.after('the first backup by the new rules', startsAfterMs, () => tick());
    const rules = next
      ? `backups to the organization’s storage ${next.required ? 'required' : 'offered'} every ${next.everyHours} h · local backups ${next.localBackups === 'block' ? 'blocked' : 'allowed'}`
      : 'no organization storage';
    log(`[vault] org policy kept: ${rules}`);
    return true;
  }

  /** The settings of a bucket that took a test file, sealed for the members. */
  async function tried(typed: Partial<Bucket>): Promise<{ s3: string; bucket: string }> {
    const { orgSyncOrgId = '', orgSyncKey = '' } = app.loadConfig();
    const { cfg, error } = okConfig(typed);
    if (!cfg) throw new Error(error);
    const text = `zovira can write to this bucket. ${new Date(app.now()).toISOString()}`;
    const put = await putText(cfg, `zovira-vault-check/${orgSyncOrgId.slice(0, 80)}.txt`, text, toBucket());
    if (!put.ok) throw new Error(`The bucket did not take a test file. ${put.error}`);
    return { s3: _tsEncrypt(cfg, orgSyncKey), bucket: cfg.bucket };
  }

  /** Has the organization take the policy; gives it as it then stands. */
  async function send(vault: SentVault, more: object = {}): Promise<VaultPolicy | undefined> {
    const { orgSyncOrgId: orgId } = app.loadConfig();
    const answer = await _tsCallOrgOp<{ policy?: { vault?: SentVault } }>(app, 'Change the rules of your organization’s backups', {
      op: 'orgPolicySet',
      orgId,
      vault,
      ...more,
    });
    return normPolicy(answer.policy?.vault ?? vault);
  }

  async function or<Answer>(work: () => Promise<Answer>): Promise<Answer | Refused> {
    try {
      return await work();
    } catch (error) {
      return no(reasonOf(error) || 'backup failed');
    }
  }

  async function upload(policy: VaultPolicy, bucket: Bucket, withFiles: boolean): Promise<BackedUp> {
    const folder = await mkdtemp(join(tmpDir, 'zvvault-'));
    try {
      const config = app.loadConfig();
      const { orgSyncOrgId, installId, userEmail = '' } = config;
      const [plain, sealed] = [join(folder, 'snapshot.zip'), join(folder, 'sealed.zvvault')];
      const { bytes: snapshotBytes = 0 } = await app.use(snapshots).write(config, plain, { withFiles });
      const at = new Date(app.now()).toISOString();
      const meta: BackupMeta = {
        org: cut(orgSyncOrgId, 80),
        installId: cut(installId, 80),
        name: cut(ownName(config), 120),
        email: cut(userEmail.toLowerCase(), 200),
        at,
        snapshotBytes,
        app: cut(appVersion, 20),
      };
      const { bytes } = await sealFile(plain, sealed, policy.publicKey, meta);
      await rm(plain);
      const time = `${at.slice(0, 19).replaceAll(':', '-')}Z`;
      const put: Put = await putFile(bucket, `${meta.org}/${meta.installId}/${time}.zvvault`, sealed, toBucket());
      if (!put.ok) throw new Error(put.error);
      const report = { orgId: orgSyncOrgId, at: Date.parse(at), bytes, key: put.key, fp: policy.fingerprint };
      await _tsCallOrgOp(app, 'Tell your organization that this computer is backed up', { op: 'orgVaultReport', ...report }).catch(
        (error: unknown) => log(`[vault] report: ${reasonOf(error)}`),
      );
      return { ok: true, at, bytes, key: put.key };
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  async function backUp(reason: string, withFiles: boolean): Promise<BackedUp | Refused> {
    const { orgVault, orgSyncKey = '' } = app.loadConfig();
    const policy = normPolicy(orgVault);
    if (!policy) return no('This organization has not set up its backup storage.');
    const { cfg: bucket } = okConfig(Object(_tsDecrypt(policy.s3, orgSyncKey)));
    if (!bucket) return no('This computer cannot read the organization’s storage settings (the team key does not open them).');
    const done = await or(() => upload(policy, bucket, withFiles));
    const note = ({ vaultLast }: Config): LastBackup => {
      if (!done.ok) return { ...vaultLast, error: done.error, errorAt: new Date(app.now()).toISOString() };
      const { at, bytes, key } = done;
      return { at, bytes, key, error: '' };
    };
    await app.saveConfig((now) => ({ vaultLast: note(now) })).catch(() => {});
    log(`[vault] backup ${reason}: ${done.ok ? `${done.bytes} bytes -> ${done.key}` : `FAILED: ${done.error}`}`);
    return done;
  }

  function run(reason: string, { withFiles = false }: { withFiles?: boolean } = {}): Promise<BackedUp | Refused> {
    // One without the files says nothing of them, so whoever needs them waits for it and makes another.
    if (running && withFiles) return running.then(() => run(reason, { withFiles }));
    running ??= backUp(reason, withFiles).finally(() => (running = undefined));
    return running;
  }

  async function tick(): Promise<BackedUp | Refused | undefined> {
    try {
      const config = app.loadConfig();
      if (!isInOrg(config) || !standing(config, app.now()).due || running) return undefined;
      const failedAt = Date.parse(config.vaultLast?.errorAt ?? '') || 0;
      // A failing bucket is tried once an hour.
      if (Math.abs(app.now() - failedAt) < hourMs) return undefined;
      return await run('on the clock');
    } catch (error) {
      log(`[vault] tick: ${reasonOf(error)}`);
      return undefined;
    }
  }

  return {
    status,
    keep,
    run,
    localBlocked: () => standing(app.loadConfig(), app.now()).localBlocked,
    setupBegin() {
      const config = app.loadConfig();
      if (!isInOrg(config)) return no('This computer is not in an organization with Dave Ridu.');
      if (!mayEdit(config)) return no(notYours);
      const pair = newKey();
      pending = { ...pair, at: app.now(), recoveryKey: recoveryCode(pair.privateKey) };
      return { ok: true, recoveryKey: pending.recoveryKey, fingerprint: fingerprint(pair.publicKey), must: MUST };
    },
    async setupConfirm({ typed, understood, s3 = {}, required, everyHours, localBackups, rekey }) {
      const setup = pending;
      if (!setup || !isPending()) return no('Start again: the key shown earlier was not kept.');
      if (!mayEdit(app.loadConfig())) return no(notYours);
      if (understood !== true) return no('Tick the box: zovira cannot recover this key for you.');
      if (groupOf(cut(typed, 40)) !== setup.recoveryKey.split('-').at(-1))
        return no('That is not the last group of the recovery key. Check what you saved against the key on screen.');
      return or(async () => {
        const bucket = await tried(s3);
        const rules: VaultRules = {
          required: required === true,
          everyHours: everyHours || usualHours,
          localBackups: localBackups === 'block' ? 'block' : 'allow',
        };
        const orgVault = await send({ publicKey: setup.publicKey, s3: bucket.s3, ...rules }, { vaultRekey: rekey === true });
        await app.saveConfig({ vaultKey: setup.privateKey, orgVault });
        if (pending === setup) pending = undefined;
        log(`[vault] set up: key ${fingerprint(setup.publicKey)}, bucket ${bucket.bucket}`);
        return status();
      });
    },
    settings: ({ s3, required, everyHours, localBackups }) =>
      or(async () => {
        // The policy is sent whole: what another administrator changed of it since the last look stays.
        await app.use(sso).refresh();
        const config = app.loadConfig();
        const stored = normPolicy(config.orgVault);
        if (!stored) return no('Set up the organization’s backups first.');
        if (!mayEdit(config)) return no('The hub or an org admin changes this.');
        const sealed = s3?.bucket?.trim() ? (await tried(s3)).s3 : stored.s3;
        const orgVault = await send({
          publicKey: stored.publicKey,
          s3: sealed,
          required: required ?? stored.required,
          everyHours: everyHours || stored.everyHours,
          localBackups: localBackups ?? stored.localBackups,
        });
        await app.saveConfig({ orgVault });
        return status();
      }),
    importKey: (code) =>
      or(async () => {
        const policy = normPolicy(app.loadConfig().orgVault);
        if (!policy) return no('This organization has no backup key yet.');
        const vaultKey = parseRecovery(code);
        if (publicOf(vaultKey) !== policy.publicKey)
          return no(`That is a valid recovery key, but not this organization’s (its key reads ${policy.fingerprint}).`);
        await app.saveConfig({ vaultKey });
        return status();
      }),
    members: () =>
      or(() =>
        _tsCallOrgOp<{ ok: true; members: MemberBackup[] }>(app, 'Read when your organization’s computers were backed up', {
          op: 'orgVaultList',
          orgId: app.loadConfig().orgSyncOrgId,
        }),
      ),
    tick,
    async open(given) {
      const { vaultKey } = app.loadConfig();
      if (!vaultKey) return no('This computer does not hold the organization’s backup key. Enter the recovery key first.');
      // A path that was copied from the file manager stands in quotes.
      const path = fromHome(app, cut(given, 1000).replace(/^(["'])(.*)\1$/, '$2'));
      if (!/\.zvvault$/i.test(path)) return no('Choose a .zvvault file.');
      if (!isAbsolute(path) || !existsSync(path)) return no('There is no file at that path.');
      return or(async () => {
        await readHeader(path);
        const out = path.replace(/\.zvvault$/i, '-snapshot.zip');
        return { ok: true as const, out, meta: await openFile(path, out, vaultKey) };
      });
    },
  };
}
