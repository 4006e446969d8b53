import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { decodeText } from '#core/server/csv.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import {
  orgSecurityOf,
  switchKeys,
  type DiskState,
  type EffectivePolicy,
  type Gated,
  type PolicyStatus,
  type PolicySwitches,
  type Reason,
} from '../shared/policy.ts';
import type { Policy } from './door.ts';
import { machineFile } from './machine-dir.ts';

const fileName = 'policy.json';
const diskMs = 60_000;
/** How long the files of IT are taken as they were last seen. */
const lookMs = 1000;
/** What the notice needs to be lifted, also where its answer comes late, and what tells who is here. */
const exempt = /^\/api\/(?:(?:policy|lock|sso|late)\/|(?:whoami|version|lost\/state|offboard\/status)$)/;

interface Managed extends PolicySwitches {
  files: string[];
  machineWide: boolean;
  broken: boolean;
}

const off: PolicySwitches = { requireDiskEncryption: false, requireAppLock: false, strictDiskCheck: false };
/** Deployment tools also write 1, or the word as text. */
const isOn = (value: unknown): boolean => /^(?:true|1)$/i.test(String(value));
const switchesOf = (given: readonly object[]): PolicySwitches =>
  Object.fromEntries(
    switchKeys.map((key) => [key, given.some((one) => isOn((one as Partial<PolicySwitches>)[key]))]),
  ) as unknown as PolicySwitches;

/** One file of IT: nothing where there is none, and `broken` where it asks nothing that can be read. */
function readFile(path: string, log: App['log']): object | 'broken' | undefined {
  let text: string;
  try {
    // Windows' own tools write a mark before the text, or UTF-16.
    text = decodeText(readFileSync(path));
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    log(`[policy] ${path} unreadable: ${reasonOf(error)}`);
    return 'broken';
  }
  try {
    const read = JSON.parse(text) as unknown;
    if (read && typeof read === 'object' && !Array.isArray(read)) return read;
    throw new Error('it must be one object');
  } catch (error) {
    log(`[policy] ${path} unreadable: ${reasonOf(error)}`);
    return 'broken';
  }
}

function readManaged(paths: readonly string[], log: App['log']): Managed | undefined {
  const found = paths.flatMap((path) => {
    const read = readFile(path, log);
    return read ? [{ path, read }] : [];
  });
  if (!found.length) return undefined;
  const usable = found.flatMap(({ read }) => (read === 'broken' ? [] : read));
  return {
    ...switchesOf(usable),
    files: found.map(({ path }) => path),
    machineWide: found[0]?.path === paths[0],
    broken: usable.length < found.length,
  };
}

/** When the files last changed, which is cheaper to ask than to read them. */
function stampOf(paths: readonly string[]): string {
  return paths.map((path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? '').join('|');
}

interface DiskTool {
  program: string;
  args: string[];
  on: RegExp;
  off: RegExp;
}

/** What an operating system is asked, the next only when the one before gave no answer. */
function diskTools(platform: string, drive: string): { name: string; place: string; tools: DiskTool[] } | undefined {
  if (platform === 'darwin')
    return {
      name: 'FileVault is',
      place: '',
      tools: [{ program: 'fdesetup', args: ['status'], on: /FileVault is On/i, off: /FileVault is Off/i }],
    };
  if (platform !== 'win32') return undefined;
  const property = `(New-Object -ComObject Shell.Application).NameSpace('${drive}').Self.ExtendedProperty('System.Volume.BitLockerProtection')`;
  return {
    name: 'BitLocker protection',
    place: ` (${drive})`,
    tools: [
      {
        program: 'manage-bde',
        args: ['-status', drive],
        on: /Protection Status:\s*Protection On/i,
        off: /Protection Status:\s*Protection Off/i,
      },
      // The first answers administrators alone, and in the language of the system.
      { program: 'powershell', args: ['-NoProfile', '-NonInteractive', '-Command', property], on: /^\s*1\s*$/, off: /^\s*[2-5]\s*$/ },
    ],
  };
}

async function askDisk(app: App): Promise<DiskState> {
  const { platform, run } = app.use(systemPrograms);
  const asked = diskTools(platform, /^[a-z]:$/i.exec(process.env['SystemDrive'] ?? '')?.[0] ?? 'C:');
  if (!asked) return { state: 'unknown', detail: `not checked on ${platform}` };
  const { name, place, tools } = asked;
  let trouble = '';
  for (const { program, args, on, off: isOff } of tools) {
    const ran = await run(program, args);
    const said = ran.stdout ?? '';
    if (on.test(said)) return { state: 'on', detail: `${name} on${place}` };
    if (isOff.test(said)) return { state: 'off', detail: `${name} off${place}` };
    trouble ||= `${program} gave no answer${ran.ok ? '' : ` (${ran.error.slice(0, 80)})`}`;
  }
  return { state: 'unknown', detail: trouble };
}

const howToEncrypt: Readonly<Record<string, string>> = {
  darwin: 'Turn on FileVault: System Settings → Privacy & Security → FileVault, or ask IT to enable it.',
  win32: 'Turn on BitLocker for the system drive, or ask IT to enable it.',
};

export interface PolicyKeeper extends Policy {
  load(): Omit<EffectivePolicy, 'org'>;
  managedPath(): string;
  bootLine(): Promise<void>;
}

export function makePolicy(app: App): PolicyKeeper {
  const { log } = app;
  const { platform } = app.use(systemPrograms);
  const paths = [machineFile(fileName, platform), join(app.dataDir, fileName)];
  let managed: Managed | undefined;
  let seen: string | undefined;
  let lookedAt = -Infinity;
  let disk: DiskState = { state: 'unknown', detail: 'not checked yet' };
  let diskAt = -Infinity;
  let asking: Promise<DiskState> | undefined;
  let known: { reasons: Reason[]; changes: number; disk: DiskState; at: number } | undefined;

  /** The files decide at each request, and are read when they have changed. */
  function look(): Managed | undefined {
    if (Math.abs(app.now() - lookedAt) < lookMs) return managed;
    lookedAt = app.now();
    const stamp = stampOf(paths);
    if (stamp !== seen) [seen, managed] = [stamp, readManaged(paths, log)];
    return managed;
  }

  function load(): Omit<EffectivePolicy, 'org'> {
    const file = look();
    if (file) {
      const { files, machineWide, broken, ...switches } = file;
      return { ...switches, source: 'managed', files, machineWide, ...(broken && { broken }) };
    }
    const { policy: own } = app.loadConfig();
    return own && typeof own === 'object' ? { ...switchesOf([own]), source: 'settings' } : { ...off, source: 'none' };
  }

  function loadAll(): EffectivePolicy {
    const { requireDiskEncryption, requireAppLock } = orgSecurityOf(app.loadConfig());
    const own = load();
    return {
      ...own,
      requireDiskEncryption: own.requireDiskEncryption || requireDiskEncryption,
      requireAppLock: own.requireAppLock || requireAppLock,
      org: { requireDiskEncryption, requireAppLock },
    };
  }

  /** The newest answer of the operating system; it is asked again behind whoever reads an old one. */
  function diskEncryption(force = false): Promise<DiskState> {
    if (!force && Math.abs(app.now() - diskAt) < diskMs) return Promise.resolve(disk);
    asking ??= askDisk(app)
      .then((state) => {
        diskAt = app.now();
        return (disk = state);
      })
      .finally(() => (asking = undefined));
    return asking;
  }

  /** What other features hold against this installation, such as a seat that has ended; one that fails says nothing. */
  function extraReasons(): Reason[] {
    return app.gather('policyReasons').flatMap((ask) => {
      try {
        const more = ask(app).filter(({ code, text }) => code && text);
        return more.map(({ code, text, how = '' }) => ({ code: String(code), text: String(text), how: String(how) }));
      } catch (error) {
        log(`[policy] extra reasons: ${reasonOf(error)}`);
        return [];
      }
    });
  }

  function reasonsOf(rules: EffectivePolicy): Reason[] {
    const reasons: Reason[] = [];
    if (rules.requireDiskEncryption && (disk.state === 'off' || (disk.state === 'unknown' && rules.strictDiskCheck))) {
      const text =
        disk.state === 'off'
          ? `The disk is not encrypted (${disk.detail}).`
          : `zovira could not confirm the disk is encrypted (${disk.detail}).`;
      reasons.push({ code: 'disk', text, how: howToEncrypt[platform] ?? 'Encrypt the disk, then check again.' });
    }
    if (rules.requireAppLock && !app.config.hasPassphrase())
      reasons.push({
        code: 'applock',
        text: 'App Lock has no passphrase.',
        how: 'Set an App Lock passphrase below; zovira then seals its credentials and refuses to serve data until unlocked.',
      });
    return [...reasons, ...extraReasons()];
  }

  /** What every request asks: worked out anew once a second, and when the configuration or the disk's state has changed. */
  function reasonsNow(): Reason[] {
    const changes = app.config.changes();
    if (known?.changes === changes && known.disk === disk && Math.abs(app.now() - known.at) < lookMs) return known.reasons;
    const rules = loadAll();
    // Asked behind this request, so that none waits for a program.
    if (rules.requireDiskEncryption) void diskEncryption();
    known = { reasons: reasonsOf(rules), changes, disk, at: app.now() };
    return known.reasons;
  }

  function shut(): Gated | undefined {
    const reasons = reasonsNow();
    if (!reasons.length) return undefined;
    const error = `This installation’s security policy is not met — ${reasons.map(({ text }) => text).join(' ')}`;
    return { ok: false, policy: true, error, reasons };
  }

  const managedPath = (): string => look()?.files[0] ?? '';

  async function status(force = false): Promise<PolicyStatus> {
    await diskEncryption(force);
    const rules = loadAll();
    const reasons = reasonsOf(rules);
    const appLock = { set: app.config.hasPassphrase(), locked: app.config.isLocked() };
    return { ok: true, policy: rules, disk, appLock, blocked: reasons.length > 0, reasons, managedPath: managedPath() };
  }

  return {
    status,
    load,
    managedPath,
    gate(pathname) {
      if (!pathname.startsWith('/api/') || exempt.test(pathname)) return undefined;
      // Right after the start nobody knows the disk yet, and the first window would be turned away from an encrypted one.
      return diskAt === -Infinity && loadAll().requireDiskEncryption ? diskEncryption().then(shut) : shut();
    },
    async bootLine() {
      try {
        const { policy: rules, disk: state, appLock, reasons } = await status(true);
        const asked = [rules.requireDiskEncryption && 'disk encryption', rules.requireAppLock && 'App Lock'].filter(Boolean);
        const requires = asked.length ? ` (requires ${asked.join(' + ')})` : '';
        const blocked = reasons.length ? ` — BLOCKED: ${reasons.map(({ text }) => text).join(' ')}` : '';
        log(
          `[policy] disk encryption: ${state.state} (${state.detail}) · App Lock: ${appLock.set ? 'set' : 'not set'} · policy: ${rules.source}${requires}${blocked}`,
        );
      } catch {
        // It is only a line in the log.
      }
    },
  };
}
