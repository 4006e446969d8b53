import { createHash } from 'node:crypto';
import { readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { decodeText } from '#core/server/csv.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _tsInviteParse } from '#team/organization/server/door.ts';
import { claimCode, joinTeam } from '#team/organization/shared/routes.ts';
import type { Applied, ManagedFile, ManagedStatus } from '../shared/managed.ts';
import { machineFile } from './machine-dir.ts';

const fileName = 'managed.json';
const domain = /^(?:[a-z\d](?:[a-z\d-]*[a-z\d])?\.)+[a-z\d](?:[a-z\d-]*[a-z\d])?$/;

type Read<Value> = ({ ok: true } & Value) | { ok: false; path: string; error: string };

/** Checks what IT wrote. Keys that the app doesn't know stay in the file. */
export function parseManaged(text: string): { value: ManagedFile } | { error: string } {
  let given: unknown;
  try {
    given = JSON.parse(text);
  } catch (error) {
    return { error: `managed.json is not valid JSON: ${reasonOf(error)}` };
  }
  if (!given || typeof given !== 'object' || Array.isArray(given)) return { error: 'managed.json must be one object' };
  const file = given as Record<string, unknown>;
  const textOf = (key: string, most: number, from: Record<string, unknown> = file): string =>
    String(from[key] ?? '')
      .trim()
      .slice(0, most);
  const orgId = textOf('orgId', 64).toLowerCase();
  if (!/^[a-z\d][a-z\d_-]{0,63}$/.test(orgId)) return { error: 'managed.json needs an orgId (letters, digits, - and _)' };
  const emailDomain = textOf('emailDomain', 120).toLowerCase().replace(/^@/, '');
  if (emailDomain && !domain.test(emailDomain)) return { error: 'emailDomain is not a domain name' };
  const invite = textOf('invite', 4000);
  if (invite && !/^zv(?:team|org)1:/.test(invite))
    return { error: 'invite must be a zovira team invite (zvteam1:...) or pairing string (zvorg1:...)' };
  let sso: ManagedFile['sso'] = null;
  if (file['sso'] && typeof file['sso'] === 'object') {
    const asked = file['sso'] as Record<string, unknown>;
    const issuer = textOf('issuer', 300, asked).replace(/\/+$/, '');
    const clientId = textOf('clientId', 200, asked);
    if (!/^https:\/\/[^/]+\.[^/]+/.test(issuer) || !clientId) return { error: 'sso needs an https issuer address and a clientId' };
    sso = { issuer, clientId };
  }
  const joinCode = invite ? '' : textOf('joinCode', 40).toUpperCase();
  return { value: { orgId, orgName: textOf('orgName', 120) || orgId, emailDomain, invite, joinCode, sso } };
}

async function readOne(path: string): Promise<Read<{ value: ManagedFile }> | undefined> {
  let text: string;
  try {
    text = decodeText(await readFile(path));
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    return { ok: false, path, error: `managed.json could not be read: ${reasonOf(error)}` };
  }
  const parsed = parseManaged(text);
  return 'value' in parsed ? { ok: true, value: parsed.value } : { ok: false, path, error: parsed.error };
}

export interface Bound {
  path: string;
  value: ManagedFile;
  /** The file that the invite came from. */
  tokenPath: string;
  machineWide: boolean;
  /** Why a file in the person's own folder was not used. */
  ignored: string;
}

const hasToken = ({ invite, joinCode }: ManagedFile): boolean => Boolean(invite || joinCode);

/** The administrator's file decides the organization wherever there is one: a user could remove their own. */
export async function readManaged(ownPath: string, machinePath: string): Promise<Read<Bound> | undefined> {
  const [own, machine] = await Promise.all([readOne(ownPath), readOne(machinePath)]);
  if (machine && !machine.ok) return machine;
  if (!machine) {
    if (!own?.ok) return own;
    return { ok: true, path: ownPath, value: own.value, tokenPath: hasToken(own.value) ? ownPath : '', machineWide: false, ignored: '' };
  }
  const { value } = machine;
  const bound = {
    ok: true,
    path: machinePath,
    value,
    tokenPath: hasToken(value) ? machinePath : '',
    machineWide: true,
    ignored: '',
  } as const;
  if (!own) return bound;
  if (!own.ok) return { ...bound, ignored: `A managed.json in this person’s own folder could not be used: ${own.error}` };
  if (own.value.orgId !== value.orgId)
    return {
      ...bound,
      ignored: `A managed.json in this person’s own folder names another organization (${own.value.orgId}) and was not used.`,
    };
  if (hasToken(value) || !hasToken(own.value)) return bound;
  const { invite, joinCode } = own.value;
  return { ...bound, value: { ...value, invite, joinCode }, tokenPath: ownPath };
}

/** Takes a spent invite out of a file; the rest of it binds the computer and stays as IT wrote it. */
export async function scrub(path: string, log: App['log']): Promise<'none' | 'scrubbed' | 'cannot'> {
  if (!path) return 'none';
  const temporary = `${path}.tmp-${process.pid}`;
  try {
    const { invite, joinCode, ...rest } = JSON.parse(decodeText(await readFile(path))) as Record<string, unknown>;
    if (invite === undefined && joinCode === undefined) return 'none';
    await writeFile(temporary, `${JSON.stringify(rest, null, 2)}\n`, { mode: 0o600 });
    await rename(temporary, path);
    log(`[managed] joined: the invite was taken out of ${path} (the file stays; it is what binds this computer)`);
    return 'scrubbed';
  } catch {
    await rm(temporary, { force: true });
    return 'cannot';
  }
}

const fingerprint = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 16);

export interface ManagedConfig {
  apply(): Promise<void>;
  status(): ManagedStatus;
}

export function makeManaged(app: App): ManagedConfig {
  const { platform } = app.use(systemPrograms);
  const [ownPath, machinePath] = [join(app.dataDir, fileName), machineFile(fileName, platform)];
  let error = '';
  let applying: Promise<void> | undefined;

  const isIn = (orgId: string): boolean => {
    const { claimedOrgId = '', orgSyncOrgId = '' } = app.loadConfig();
    return [claimedOrgId, orgSyncOrgId].some((own) => own.toLowerCase() === orgId);
  };

  /** Joins with the invite, once. */
  async function comeIn({ value, tokenPath }: Bound): Promise<Pick<Applied, 'state' | 'note' | 'used'>> {
    const { orgId, orgName, invite, joinCode } = value;
    const token = invite || joinCode;
    const { used } = app.loadConfig().managedApplied ?? {};
    if (!isIn(orgId)) {
      const { claimedOrgId, orgSyncOrgId, tsPendingJoin } = app.loadConfig();
      const other = claimedOrgId || orgSyncOrgId;
      if (other)
        return {
          state: 'other',
          note: `This computer belongs to ${orgName}, but is in another organization (${other}). Leave that one to join.`,
          ...(used && { used }),
        };
      const isSpent = Boolean(token) && used === fingerprint(token);
      if (isSpent && tsPendingJoin) return { state: 'waiting', note: `${orgName} has been asked to let this computer in.`, used };
      // A spent invite may stand in a file that the app can't write: whoever was declined, or has left since, needs another.
      if (!token || isSpent)
        return {
          state: 'bound',
          note: `This computer belongs to ${orgName}. Join with the invite that your administrator sends you.`,
          ...(used && { used }),
        };
      const { orgId: invitedTo = orgId } = _tsInviteParse(invite) ?? {};
      if (invitedTo !== orgId)
        throw new Error(`The invite in ${tokenPath} is for another organization (${invitedTo}) than its orgId (${orgId}).`);
      if (!app.loadConfig().appToken)
        return { state: 'unverified', note: `It joins ${orgName} once you have verified your email address, under My Info.` };
      const answer = invite ? await app.api(joinTeam, { invite }) : await app.api(claimCode, { code: joinCode });
      if (!answer.ok) throw new Error(answer.error);
      if (answer.pending) return { state: 'waiting', note: `${orgName} has been asked to let this computer in.`, used: fingerprint(token) };
    }
    const left =
      (await scrub(tokenPath, app.log)) === 'cannot' ? ' The spent invite could not be taken out of the administrator’s file.' : '';
    return { state: 'joined', note: `This computer is in ${orgName}.${left}`, ...(token && { used: fingerprint(token) }) };
  }

  async function apply(): Promise<void> {
    const read = await readManaged(ownPath, machinePath);
    error = read && !read.ok ? read.error : '';
    if (!read?.ok) return;
    const { path, machineWide, ignored, value } = read;
    const { orgId, orgName, emailDomain } = value;
    const binding = { orgId, orgName, emailDomain, machineWide, path };
    if (JSON.stringify(app.loadConfig().managed) !== JSON.stringify(binding)) await app.saveConfig({ managed: binding });
    const at = new Date(app.now()).toISOString();
    try {
      const { note, ...outcome } = await comeIn(read);
      const before = app.loadConfig().managedApplied;
      const words = [note, ignored].filter(Boolean).join(' ');
      if (before?.state !== outcome.state || before.note !== words)
        await app.saveConfig({ managedApplied: { ...outcome, note: words, at } });
    } catch (failure) {
      error = reasonOf(failure);
      await app.saveConfig({ managedApplied: { state: 'failed', note: error, at } });
    }
  }

  return {
    apply: () =>
      (applying ??= apply()
        .catch((failure: unknown) => void (error = reasonOf(failure)))
        .finally(() => (applying = undefined))),
    status() {
      const { managed, managedApplied } = app.loadConfig();
      const { machineWide = false, orgId = '', orgName = '', emailDomain = '', path = '' } = managed ?? {};
      const { state = '' as const, note = '', at = '' } = managedApplied ?? {};
      return {
        ok: true,
        managed: Boolean(managed),
        machineWide,
        orgId,
        orgName,
        emailDomain,
        path,
        state,
        note,
        at,
        error,
        lookedIn: [ownPath, machinePath],
      };
    },
  };
}
