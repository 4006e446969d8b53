// The rules that an organization sets for the computers of its members, and its company sign-in: who signed in, and until when.
import { createRemoteJWKSet, jwtVerify, type JWTVerifyGetKey } from 'jose';
import { z } from 'zod';
import { reasonOf } from '#core/server/trouble.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { Attempt, OrgSec, Seat, SsoSettings } from '#team/policy/shared/sso.ts';
import type { SentVault } from '#team/policy/shared/vault.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { device, noteDevice } from './devices.ts';
import { orgId, text } from './joining.ts';
import { activeMember, hubOrAdministrator, membersOf, type Active, type OrgRow } from './store.ts';
import { manages } from '#team/organization/shared/organization.ts';

const path = cloudPaths.organizationUrl;
const dayMs = 86_400_000;
const usualDays = 30;
const keptAttempts = 50;

export const signInTables = `
  CREATE TABLE IF NOT EXISTS organization_security (orgId TEXT PRIMARY KEY, security TEXT NOT NULL, sso TEXT NOT NULL, at TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS organization_signins (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, email TEXT NOT NULL, at INTEGER NOT NULL, validUntil INTEGER NOT NULL,
    provider TEXT NOT NULL, PRIMARY KEY (orgId, installId));
  CREATE TABLE IF NOT EXISTS organization_attempts (n INTEGER PRIMARY KEY, orgId TEXT NOT NULL, ok INTEGER NOT NULL, at INTEGER NOT NULL, email TEXT NOT NULL, why TEXT NOT NULL);`;

interface Rules {
  security: NonNullable<OrgSec['security']>;
  sso: Partial<SsoSettings>;
  at: string;
}
export function rulesOf({ db }: Cloud, id: string): Rules {
  const row = db
    .prepare<[string], Record<keyof Rules, string>>('SELECT security, sso, at FROM organization_security WHERE orgId = ?')
    .get(id);
  return row ? { security: JSON.parse(row.security), sso: JSON.parse(row.sso), at: row.at } : { security: {}, sso: {}, at: '' };
}
const providerOf = ({ issuer, clientId }: Partial<SsoSettings>): string => (issuer && clientId ? `${issuer} ${clientId}` : '');

interface SignIn {
  installId: string;
  email: string;
  at: number;
  validUntil: number;
  provider: string;
}
const signInsOf = ({ db }: Cloud, id: string): Map<string, SignIn> =>
  new Map(
    db
      .prepare<[string], SignIn>('SELECT * FROM organization_signins WHERE orgId = ?')
      .all(id)
      .map((one) => [one.installId, one]),
  );

/** Refuses an active member whose company asks for a sign-in that this seat lacks. */
export function signedInMember(cloud: Cloud, id: string, caller: Caller): Active {
  const standing = activeMember(cloud, id, caller);
  const { sso } = rulesOf(cloud, id);
  const provider = providerOf(sso);
  if (!provider || !sso.required) return standing;
  const own = signInsOf(cloud, id).get(caller.installId);
  if (own?.provider !== provider || own.validUntil <= cloud.now())
    throw new Refusal(403, 'Your organization asks for your company sign-in. Sign in with your company, then try again.', { signIn: true });
  return standing;
}

function policyFor(cloud: Cloud, { org, self }: Active): OrgSec & { ok: true; vault?: SentVault } {
  const { security, sso, at } = rulesOf(cloud, org.id);
  const hub = org.hub === self.installId;
  const { vault } = org.policy;
  return { ok: true, security, ...(providerOf(sso) && { sso }), canEdit: manages(self) || hub, hub, at, ...(vault && { vault }) };
}

interface Change {
  orgId: string;
  security?: OrgSec['security'] | undefined;
  sso?: Partial<SsoSettings> | undefined;
}
function setRules({ orgId: id, security, sso }: Change, cloud: Cloud, caller: Caller): object {
  const standing = hubOrAdministrator(cloud, id, caller);
  const before = rulesOf(cloud, id);
  // The app never gets the secret back, so an empty one of the same client means the one that is kept.
  const secret = sso && (sso.clientSecret || (providerOf(sso) === providerOf(before.sso) ? before.sso.clientSecret : ''));
  const next = { security: { ...before.security, ...security }, sso: sso ? { ...sso, clientSecret: secret } : before.sso };
  cloud.db
    .prepare('INSERT OR REPLACE INTO organization_security VALUES (?, ?, ?, ?)')
    .run(id, JSON.stringify(next.security), JSON.stringify(next.sso), new Date(cloud.now()).toISOString());
  return policyFor(cloud, standing);
}

const keys = new Map<string, JWTVerifyGetKey>();
async function keysOf(issuer: string): Promise<JWTVerifyGetKey> {
  const known = keys.get(issuer);
  if (known) return known;
  const answer = await fetch(`${issuer}/.well-known/openid-configuration`, { redirect: 'error', signal: AbortSignal.timeout(10_000) });
  const { jwks_uri: address = '' } = (await answer.json()) as { jwks_uri?: string };
  if (!/^https:/i.test(address)) throw new Error('the sign-in provider names no keys');
  const made = createRemoteJWKSet(new URL(address));
  keys.set(issuer, made);
  return made;
}

function note({ db, now }: Cloud, id: string, attempt: Omit<Attempt, 'at'>): void {
  db.prepare('INSERT INTO organization_attempts (orgId, ok, at, email, why) VALUES (?, ?, ?, ?, ?)').run(
    id,
    Number(attempt.ok),
    now(),
    attempt.email,
    attempt.why,
  );
  db.prepare(
    'DELETE FROM organization_attempts WHERE orgId = ? AND n NOT IN (SELECT n FROM organization_attempts WHERE orgId = ? ORDER BY n DESC LIMIT ?)',
  ).run(id, id, keptAttempts);
}

async function signIn(sent: { orgId: string; idToken: string; nonce: string }, cloud: Cloud, caller: Caller): Promise<object> {
  const { org, self } = activeMember(cloud, sent.orgId, caller);
  const { sso } = rulesOf(cloud, org.id);
  const { issuer = '', clientId = '' } = sso;
  const refuse = (email: string, why: string): never => {
    note(cloud, org.id, { ok: false, email: email || self.email, why });
    throw new Refusal(403, why);
  };
  if (!providerOf(sso)) throw new Refusal(409, 'Your organization has not set up sign-in.');
  // Some providers name themselves with a slash at the end.
  const names = [issuer, `${issuer}/`];
  const { payload } = await keysOf(issuer)
    .then((key) => jwtVerify(sent.idToken, key, { issuer: names, audience: clientId, currentDate: new Date(cloud.now()) }))
    .catch((error: unknown) => refuse('', `The sign-in could not be verified: ${reasonOf(error)}`));
  // A directory whose company has its mail elsewhere knows people by their account's name alone, which is an address too.
  const [email = ''] = [payload['email'], payload['preferred_username']]
    .map((one) => String(one ?? '').toLowerCase())
    .filter(isFullAddress);
  if (payload['nonce'] !== sent.nonce) refuse(email, 'This sign-in belongs to another request. Start it again.');
  if (!email || payload['email_verified'] === false) refuse(email, 'The provider did not vouch for an email address.');
  const at = cloud.now();
  const validUntil = at + (sso.recheckDays || usualDays) * dayMs;
  cloud.db
    .prepare('INSERT OR REPLACE INTO organization_signins VALUES (?, ?, ?, ?, ?, ?)')
    .run(org.id, self.installId, email, at, validUntil, providerOf(sso));
  note(cloud, org.id, { ok: true, email, why: '' });
  return { ok: true, email, name: String(payload['name'] ?? self.name), at, validUntil };
}

/** Every active seat, with who signed in there last. */
export function seatsOf(cloud: Cloud, org: OrgRow): { seats: Seat[]; hasProvider: boolean } {
  const signIns = signInsOf(cloud, org.id);
  const provider = providerOf(rulesOf(cloud, org.id).sso);
  const seats = membersOf(cloud, org.id)
    .filter(({ status }) => status === 'active')
    .map((member): Seat => {
      const { installId, name, email } = member;
      const last = signIns.get(installId);
      // One with an earlier provider has not run out; it never counted for this one.
      const own = last?.provider === provider ? last : undefined;
      const { email: signedInAs = '', at = 0, validUntil = 0 } = own ?? {};
      const current = validUntil > cloud.now();
      return { installId, name, seatEmail: email, hub: org.hub === installId, admin: manages(member), signedInAs, at, validUntil, current };
    });
  return { seats, hasProvider: Boolean(provider) };
}

function members(sent: { orgId: string }, cloud: Cloud, caller: Caller): object {
  const { org } = hubOrAdministrator(cloud, sent.orgId, caller);
  const log = cloud.db
    .prepare<[string], Omit<Attempt, 'ok'> & { ok: number }>(
      'SELECT ok, at, email, why FROM organization_attempts WHERE orgId = ? ORDER BY n DESC',
    )
    .all(org.id)
    .map((one) => ({ ...one, ok: Boolean(one.ok) }));
  return { ok: true, members: seatsOf(cloud, org).seats, log };
}

const flag = z.boolean().optional();
const security = z.object({
  requireDiskEncryption: flag,
  requireAppLock: flag,
  blockExports: flag,
  offboard: z.enum(['release', 'lock', 'purge', 'erase']).optional(),
});
const issuer = text(300)
  // Some providers show only the address of the document that describes them.
  .transform((given) => given.replace(/\/\.well-known\/openid-configuration\/*$/i, '').replace(/\/+$/, ''))
  .refine((given) => /^https:\/\/[^/\s]+/i.test(given), 'The issuer’s address must begin with https://.');
const sso = z.object({
  issuer,
  clientId: text(200).pipe(z.string().min(1, 'The client ID is missing.')),
  clientSecret: text(300).optional(),
  required: flag,
  recheckDays: z.int().min(1).max(365).optional(),
  calendar: flag,
  mail: flag,
  directory: flag,
});

export const companySignIn: Endpoint[] = [
  forInstalls(operation(path, 'orgSecGet'), { orgId, device }, (sent, cloud, caller) => {
    const standing = activeMember(cloud, sent.orgId, caller);
    if (sent.device) noteDevice(cloud, standing.org.id, caller.installId, sent.device);
    return policyFor(cloud, standing);
  }),
  forInstalls(
    operation(path, 'orgSecSet'),
    z.object({ orgId, security: security.optional(), sso: sso.optional() }),
    (sent, cloud, caller) => setRules(sent as Change, cloud, caller),
  ),
  forInstalls(operation(path, 'orgSsoSignin'), { orgId, idToken: z.string().max(20_000), nonce: z.string().min(10).max(100) }, signIn),
  forInstalls(operation(path, 'orgSsoMembers'), { orgId }, members),
];
