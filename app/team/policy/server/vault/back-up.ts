// The backups that this computer sends to its organization's storage: on the clock, and when somebody asks for one.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { appVersion } from '#core/server/version.ts';
import type { Config } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import { snapshots } from '#book/backup/server/door.ts';
import { _tsDecrypt } from '#team/organization/server/door.ts';
import { _tsCallOrgOp } from '#team/sync/server/door.ts';
import type { BackedUp, BackupMeta, Bucket, LastBackup, VaultPolicy } from '../../shared/vault.ts';
import type { OrgVault } from '../door.ts';
import { sealFile } from './crypto.ts';
import { cut, hourMs, no, normPolicy, orRefused, standing } from './rules.ts';
import { okConfig, putFile } from './s3-put.ts';

export interface Backups extends Pick<OrgVault, 'run'> {
  isRunning(): boolean;
  /** Backs up where that is due. */
  tick(): Promise<BackedUp | Refused | undefined>;
}

/** Seals a snapshot of this computer into a file of `folder`, and puts that into the bucket. */
async function send(app: App, folder: string, { publicKey }: VaultPolicy, bucket: Bucket, withFiles: boolean): Promise<BackedUp> {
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
  const { bytes } = await sealFile(plain, sealed, publicKey, meta);
  await rm(plain);
  const name = `${meta.org}/${meta.installId}/${at.slice(0, 19).replaceAll(':', '-')}Z.zvvault`;
  const put = await putFile(bucket, name, sealed, { fetch: app.fetch, now: app.now() });
  if (!put.ok) throw new Error(put.error);
  return { ok: true, at, bytes, key: put.key };
}

/** Tells the organization, whose administrators see which computers are backed up. The backup stands without that, too. */
async function report(app: App, { at, bytes, key }: BackedUp, { fingerprint: fp }: VaultPolicy): Promise<void> {
  const told = { op: 'orgVaultReport', orgId: app.loadConfig().orgSyncOrgId, at: Date.parse(at), bytes, key, fp };
  await _tsCallOrgOp(app, 'Tell your organization that this computer is backed up', told).catch((error: unknown) =>
    app.log(`[vault] report: ${reasonOf(error)}`),
  );
}

async function upload(app: App, policy: VaultPolicy, bucket: Bucket, withFiles: boolean): Promise<BackedUp> {
  const folder = await mkdtemp(join(tmpdir(), 'zvvault-'));
  try {
    const done = await send(app, folder, policy, bucket, withFiles);
    await report(app, done, policy);
    return done;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function backUp(app: App, reason: string, withFiles: boolean): Promise<BackedUp | Refused> {
  const { orgVault, orgSyncKey = '' } = app.loadConfig();
  const policy = normPolicy(orgVault);
  if (!policy) return no('This organization has not set up its backup storage.');
  const { cfg: bucket } = okConfig(Object(_tsDecrypt(policy.s3, orgSyncKey)));
  if (!bucket) return no('This computer cannot read the organization’s storage settings (the team key does not open them).');
  const done = await orRefused(() => upload(app, policy, bucket, withFiles));
  const note = ({ vaultLast }: Config): LastBackup => {
    if (!done.ok) return { ...vaultLast, error: done.error, errorAt: new Date(app.now()).toISOString() };
    const { at, bytes, key } = done;
    return { at, bytes, key, error: '' };
  };
  await app.saveConfig((now) => ({ vaultLast: note(now) })).catch(() => {});
  app.log(`[vault] backup ${reason}: ${done.ok ? `${done.bytes} bytes -> ${done.key}` : `FAILED: ${done.error}`}`);
  return done;
}

export function makeBackups(app: App): Backups {
  let running: Promise<BackedUp | Refused> | undefined;

  function run(reason: string, { withFiles = false }: { withFiles?: boolean } = {}): Promise<BackedUp | Refused> {
    // One without the files says nothing of them, so whoever needs them waits for it and makes another.
    if (running && withFiles) return running.then(() => run(reason, { withFiles }));
    running ??= backUp(app, reason, withFiles).finally(() => (running = undefined));
    return running;
  }

  return {
    isRunning: () => running !== undefined,
    run,
    async tick() {
      try {
        const config = app.loadConfig();
        const { inOrg, due } = standing(config, app.now());
        if (!inOrg || !due || running) return undefined;
        const failedAt = Date.parse(config.vaultLast?.errorAt ?? '') || 0;
        // A failing bucket is tried once an hour.
        if (Math.abs(app.now() - failedAt) < hourMs) return undefined;
        return await run('on the clock');
      } catch (error) {
        app.log(`[vault] tick: ${reasonOf(error)}`);
        return undefined;
      }
    },
  };
}
