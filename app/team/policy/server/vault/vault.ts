// The backups of the members' computers in a bucket that their company owns. Each is sealed here, to a key of which the cloud
// knows the public half alone, so neither the bucket nor the maker of the app can read one.
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { App } from '#core/server/app.ts';
import { fromHome } from '#core/server/home-folder.ts';
import type { Refused } from '#core/shared/route.ts';
import { _tsCallOrgOp } from '#team/sync/server/door.ts';
import type { BackupMeta, MemberBackup, NewRecoveryKey, SetupConfirmed, VaultPolicy, VaultStatus } from '../../shared/vault.ts';
import type { OrgVault } from '../door.ts';
import { makeBackups, type Backups } from './back-up.ts';
import { openFile, parseRecovery, publicOf, readHeader } from './crypto.ts';
import { cut, no, normPolicy, orRefused, standing } from './rules.ts';
import { makeSetup } from './set-up.ts';

const startsAfterMs = 30_000;

export interface Vault extends OrgVault, Pick<Backups, 'tick'> {
  setupBegin(): NewRecoveryKey | Refused;
  setupConfirm(sent: SetupConfirmed): Promise<VaultStatus | Refused>;
  settings(sent: Partial<SetupConfirmed>): Promise<VaultStatus | Refused>;
  importKey(code: string): Promise<VaultStatus | Refused>;
  members(): Promise<{ ok: true; members: MemberBackup[] } | Refused>;
  open(path: string): Promise<{ ok: true; out: string; meta: BackupMeta } | Refused>;
}

const inWords = ({ required, everyHours, localBackups }: VaultPolicy): string =>
  `backups to the organization’s storage ${required ? 'required' : 'offered'} every ${everyHours} h · local backups ${localBackups === 'block' ? 'blocked' : 'allowed'}`;

export function makeVault(app: App): Vault {
  const { isRunning, run, tick } = makeBackups(app);
  const setup = makeSetup(app);

  const status = (): VaultStatus => ({
    ok: true,
    running: isRunning(),
    pendingSetup: setup.isPending(),
    ...standing(app.loadConfig(), app.now()),
  });
  /** How things stand after a change, or why there was none. */
  const statusAfter = (change: () => Promise<Refused | undefined>): Promise<VaultStatus | Refused> =>
    orRefused(async () => (await change()) ?? status());

  return {
    status,
    run,
    tick,
    localBlocked: () => status().localBlocked,
    async keep(policy) {
      const next = normPolicy(Object(policy).vault);
      const before = app.loadConfig().orgVault;
      if (JSON.stringify(next) === JSON.stringify(before && normPolicy(before))) return false;
      await app.saveConfig({ orgVault: next });
      // A computer begins without waiting for its next look at the clock.
      if (next) app.after('the first backup by the new rules', startsAfterMs, () => tick());
      app.log(`[vault] org policy kept: ${next ? inWords(next) : 'no organization storage'}`);
      return true;
    },
    setupBegin: () => setup.begin(),
    setupConfirm: (sent) => statusAfter(() => setup.confirm(sent)),
    settings: (sent) => statusAfter(() => setup.change(sent)),
    importKey: (code) =>
      statusAfter(async () => {
        const policy = normPolicy(app.loadConfig().orgVault);
        if (!policy) return no('This organization has no backup key yet.');
        const vaultKey = parseRecovery(code);
        if (publicOf(vaultKey) !== policy.publicKey)
          return no(`That is a valid recovery key, but not this organization’s (its key reads ${policy.fingerprint}).`);
        await app.saveConfig({ vaultKey });
        return undefined;
      }),
    members: () =>
      orRefused(() => {
        const asked = { op: 'orgVaultList', orgId: app.loadConfig().orgSyncOrgId };
        return _tsCallOrgOp<{ ok: true; members: MemberBackup[] }>(app, 'Read when your organization’s computers were backed up', asked);
      }),
    async open(given) {
      const { vaultKey } = app.loadConfig();
      if (!vaultKey) return no('This computer does not hold the organization’s backup key. Enter the recovery key first.');
      // A path that was copied from the file manager stands in quotes.
      const path = fromHome(app, cut(given, 1000).replace(/^(["'])(.*)\1$/, '$2'));
      if (!/\.zvvault$/i.test(path)) return no('Choose a .zvvault file.');
      if (!isAbsolute(path) || !existsSync(path)) return no('There is no file at that path.');
      return orRefused(async () => {
        await readHeader(path);
        const out = path.replace(/\.zvvault$/i, '-snapshot.zip');
        return { ok: true as const, out, meta: await openFile(path, out, vaultKey) };
      });
    },
  };
}
