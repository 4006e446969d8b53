// How this install comes into an organization: by a pasted invite, by a short code, or as its founder; and how it leaves.
import { createHash, randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { _deriveOrg } from '#mail/mailbox/shared/own-mail.ts';
import { afterOther, orgRecords, orgRules, recordSync, teamJournal } from '#team/sync/server/door.ts';
import type { JoinAnswer } from '../shared/organization.ts';
import type { PendingJoin } from '../shared/config.ts';
import type { Joined } from '../shared/routes.ts';
import { _tsInviteParse, pairingString, type Pairing } from './key.ts';
import { askOwn, askService, heard, organizationOf } from './service.ts';
import { standing } from './standing.ts';

const joining = 'Join your organization';
const noKey = 'This computer holds no organization key yet. Join with a team invite, or mint a key.';

/** Enough of a key's hash to compare two computers by eye. */
export function fingerprintOf(keyB64: string): string {
  return createHash('sha256').update(Buffer.from(keyB64, 'base64')).digest('hex').slice(0, 16).match(/.{4}/g)!.join(' ');
}

/** The key of the organization that this install is paired with. */
export function pairingOf({ orgSyncOrgId: orgId, orgSyncKey: keyB64 }: Config): Pairing | undefined {
  return orgId && keyB64 ? { orgId, keyB64 } : undefined;
}

export function pendingOf({ tsPendingJoin: kept }: Config): PendingJoin | undefined {
  return kept && typeof kept === 'object' && (kept.invite || kept.orgId) ? kept : undefined;
}
export async function pendingKeep(app: App, { invite, orgId, orgName }: Omit<PendingJoin, 'at'>): Promise<void> {
  await app.saveConfig({
    tsPendingJoin: { invite: String(invite), orgId: String(orgId), orgName: String(orgName), at: new Date(app.now()).toISOString() },
  });
}
export async function pendingClear(app: App): Promise<void> {
  await app.saveConfig({ tsPendingJoin: undefined });
}

interface Joining {
  force?: boolean | undefined;
  /** Asks what became of a request. */
  again?: boolean;
}

const mostAwaitedMs = 5000;

/** Gives colleagues what was written and done on their accounts until now: with the membership it ends here. */
async function handIn(app: App): Promise<void> {
  await afterOther(app.use(recordSync).pushCycle, mostAwaitedMs);
  await afterOther(app.use(teamJournal).push, mostAwaitedMs);
}

/** They hold before the first record arrives. This computer has joined all the same where they can't be read yet. */
function readRules(app: App): Promise<void> {
  return app
    .use(orgRules)
    .refresh()
    .catch((error: unknown) => app.log(`[teamsync] the organization’s rules could not be read yet: ${reasonOf(error)}`));
}

/** Takes the key in, and turns the sync on. */
async function pair(app: App, { orgId, keyB64 }: Pairing, isMember: boolean): Promise<void> {
  const { orgSyncOrgId: last, recSync } = app.loadConfig();
  // Who joins another organization has left the last one, whose records are none of the new colleagues' business.
  const isLeaving = (last && last !== orgId) || recSync?.leaving !== undefined;
  const left = isLeaving ? await app.use(orgRecords)._rsPurgeOrgData(recSync?.leaving) : undefined;
  if (left?.ok === false) throw new Refusal(left.error);
  await app.saveConfig(({ orgSyncOrgId, orgSyncHub }) => ({
    orgSyncKey: keyB64,
    orgSyncOrgId: orgId,
    orgSyncKeyAt: new Date(app.now()).toISOString(),
    orgSyncEnabled: true,
    orgSyncHub: Boolean(orgSyncHub) && orgSyncOrgId === orgId,
    tsPendingJoin: undefined,
    ...(isMember && { claimedOrgId: orgId }),
  }));
  await readRules(app);
}

/** Tells whether an administrator said no, and whether the user may still come in with another address of theirs. */
function refusalOf({ error, declined, isForOther }: Partial<JoinAnswer> & { error?: string }, otherwise: string): Refusal {
  return new Refusal(error || otherwise, { declined: declined === true, isForOther: isForOther === true });
}

/** The one-paste join: a team invite makes this install a member and brings the key; a pairing string brings the key alone. */
export async function joinByInvite(app: App, invite: string, { force, again }: Joining = {}): Promise<Joined> {
  const read = _tsInviteParse(invite);
  if (!read) throw new Refusal('Not a valid team invite or pairing string.');
  const held = pairingOf(app.loadConfig());
  if (held && held.orgId !== read.orgId && !force)
    throw new Refusal('This computer holds the key of another organization. Replace that key if you want to sync with this one instead.');

  if (held) await handIn(app);
  const answer = read.code
    ? await heard<JoinAnswer>(app, joining, 'join', { code: read.code, orgId: read.orgId, again })
    : await heard<JoinAnswer>(app, joining, 'addComputer', { orgId: read.orgId });
  const { orgName = '', claimed } = answer;
  if (!answer.ok) throw refusalOf(answer, 'The organization did not take this computer in.');
  if (answer.pending) {
    if (!again) await pendingKeep(app, { invite: invite.trim(), orgId: read.orgId, orgName });
    return { ok: true, pending: true, orgName, orgId: read.orgId };
  }
  await pair(app, read, true);
  const how = read.code ? claimed : 'key';
  return { ok: true, ...(how && { claimed: how }), orgName, orgId: read.orgId, fingerprint: fingerprintOf(read.keyB64) };
}

/** A short code makes this install a member; the key comes later, with a pairing string. */
export async function joinByCode(app: App, code: string, asked?: PendingJoin): Promise<Joined> {
  const again = asked !== undefined;
  if (!again) await handIn(app);
  const answer = await heard<JoinAnswer>(app, joining, 'join', { code, again, ...(asked?.orgId && { orgId: asked.orgId }) });
  const { orgId = '', orgName = '' } = answer;
  if (!answer.ok) throw refusalOf(answer, 'Could not join.');
  if (answer.pending) {
    if (!again) await pendingKeep(app, { invite: code, orgId, orgName });
    return { ok: true, pending: true, orgName, orgId };
  }
  await app.saveConfig({ claimedOrgId: orgId, tsPendingJoin: undefined });
  await readRules(app);
  return { ok: true, ...(answer.claimed && { claimed: answer.claimed }), orgName, orgId };
}

const isDeclined = (error: unknown): error is Refusal =>
  error instanceof Refusal && (error.more as { declined?: boolean }).declined === true;

/** Runs the join that waits once more. A refusal by an administrator ends the wait. */
export async function checkAgain(app: App): Promise<Joined & { joined?: boolean }> {
  const waiting = pendingOf(app.loadConfig());
  if (!waiting) throw new Refusal('No request to join is waiting on this computer.');
  try {
    const answer = /^zv(?:team|org)1:/.test(waiting.invite)
      ? await joinByInvite(app, waiting.invite, { force: true, again: true })
      : await joinByCode(app, waiting.invite, waiting);
    return answer.pending ? answer : { ...answer, joined: true };
  } catch (error) {
    if (isDeclined(error)) await pendingClear(app);
    throw error;
  }
}

/** Asks for whoever waits and is elsewhere in the app; once an administrator has answered, they hear of it there. */
export async function followRequest(app: App): Promise<void> {
  const asked = pendingOf(app.loadConfig());
  if (!asked) return;
  try {
    const { joined, orgName, orgId, fingerprint } = await checkAgain(app);
    if (!joined) return;
    app.use(standing).changed();
    app.broadcast({ type: 'join_approved', orgName: orgName || asked.orgName || orgId, fingerprint });
  } catch (error) {
    if (!isDeclined(error)) throw error;
    app.broadcast({ type: 'join_declined', reason: error.message });
  }
}

function nameToFound(app: App): string {
  const config = app.loadConfig();
  const { orgName, orgDomain } = _deriveOrg(config);
  return (
    app.store.get('org', 'org_main')?.name || orgName || (orgDomain && _domainBrand(orgDomain).brand) || `${ownName(config) || 'My'} team`
  );
}

/** Makes the organization's key, and the organization itself where this install is in none. */
export async function mint(app: App): Promise<string> {
  if (pairingOf(app.loadConfig())) throw new Refusal('An organization key already exists on this computer.');
  if (!organizationOf(app.loadConfig())) {
    const organization = nameToFound(app);
    const { orgId } = await askService<JoinAnswer>(app, `Found the organization ${organization}`, 'found', { organization });
    await app.saveConfig({ claimedOrgId: orgId });
  }
  // Kept before it is announced, so that a try whose answer was lost goes on with the same key.
  const { orgSyncKey: keyB64 = '' } = await app.saveConfig(({ orgSyncKey }) => ({
    orgSyncKey: orgSyncKey || randomBytes(32).toString('base64'),
  }));
  const fingerprint = fingerprintOf(keyB64);
  try {
    await askOwn(app, 'Announce the key of your organization', 'claimKey', { keyPrint: fingerprint });
  } catch (error) {
    if (error instanceof Refusal && '_status' in error.more) await app.saveConfig({ orgSyncKey: undefined });
    throw error;
  }
  await pair(app, { orgId: organizationOf(app.loadConfig()), keyB64 }, true);
  return fingerprint;
}

export function ownPairing(app: App): string {
  const paired = pairingOf(app.loadConfig());
  if (!paired) throw new Refusal(noKey);
  return pairingString(paired);
}

export async function claimTheHub(app: App): Promise<void> {
  if (!pairingOf(app.loadConfig())) throw new Refusal(noKey);
  await askOwn(app, 'Make this computer the hub of your organization', 'claimHub');
  await app.saveConfig({ orgSyncHub: true });
}

/** Ends the membership, and with it what the organization shared with this install; what was made here stays. */
export async function leaveTheOrganization(app: App): Promise<void> {
  const orgId = organizationOf(app.loadConfig());
  // Another window may have left, or an administrator ended it, since the button was drawn.
  if (!orgId) return;
  await handIn(app);
  const answer = await heard(app, 'Leave your organization', 'leave', { orgId });
  // One that is gone needs no leave.
  if (!answer.ok && answer._status !== 404) throw new Refusal(answer.error || 'Could not leave.');
  await app.use(orgRecords)._rsPurgeOrgData();
  const gone = { orgSyncKey: undefined, orgSyncOrgId: undefined, orgSyncKeyAt: undefined, orgSyncEnabled: false, orgSyncHub: false };
  await app.saveConfig({ ...gone, claimedOrgId: undefined, orgId: undefined, tsPendingJoin: undefined });
  await readRules(app);
}
