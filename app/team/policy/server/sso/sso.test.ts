import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { claimCode, joinTeam, mintKey, rotateCode, setMemberStatus, setPolicy, teamInvite } from '#team/organization/shared/routes.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { startIdentity } from '../../../../../services/stand-ins/identity.ts';
import { exportsState } from '../../shared/exports.ts';
import { policyStatus } from '../../shared/policy.ts';
import { googleIssuer, setSsoPolicy, ssoMembers, ssoStart, ssoStatus } from '../../shared/sso.ts';
import { isHeld, keepGoogle } from './google.ts';
import { sso } from './sso.ts';

const clientId = 'zovira-desktop';
const dayMs = 86_400_000;

/** Signs in at the provider and brings the browser back; gives what the app's page says. */
async function signInAt(
  app: TestApp,
  identity: Awaited<ReturnType<typeof startIdentity>>,
  email: string,
): Promise<[back: string, said: string]> {
  const started = await app.api(ssoStart, {});
  if (!started.ok) throw new Error(started.error);
  const back = await identity.signIn(started.url, email);
  return [back, await (await fetch(back)).text()];
}

test('a required company sign-in shuts the gate until the member has signed in, once a callback', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  expect(await ann.api(mintKey, {})).toMatchObject({ ok: true });
  const invite = await ann.api(teamInvite, { email: 'ben@quill.example' });
  expect(await ben.api(joinTeam, { invite: invite.ok ? invite.invite : '' })).toMatchObject({ ok: true });

  const callbacks = [ann, ben].map(({ port }) => `http://localhost:${port}/oauth/sso/callback`);
  const identity = await startIdentity(clientId, callbacks);
  onTestFinished(() => identity.close());
  const settings = { issuer: `${identity.issuer}/`, clientId, required: true, recheckDays: 1, mail: true };
  expect(await ben.api(setSsoPolicy, { sso: settings })).toMatchObject({ ok: false });
  expect(await ann.api(setSsoPolicy, { sso: settings, security: { blockExports: true } })).toMatchObject({
    ok: true,
    canEdit: true,
    configured: true,
    security: { blockExports: true },
    sso: { clientId, hasSecret: false },
  });
  await ben.use(sso).refresh();
  expect((await ben.request('/api/config')).status).toBe(423);
  expect(await ben.api(policyStatus, {})).toMatchObject({ reasons: [{ code: 'sso', how: expect.stringContaining('every 1 day.') }] });

  // Any other provider refuses a sign-in that asks for Google's mail.
  const started = await ben.api(ssoStart, {});
  expect(started.ok && new URL(started.url).searchParams.get('scope')).toBe('openid email profile');
  const [back, said] = await signInAt(ben, identity, 'ben@quill.example');
  expect(said).toContain('As ben@quill.example');
  expect((await ben.request('/api/config')).status).toBe(200);
  expect(await (await fetch(back)).text()).toContain('was not started from this app');
  expect(await (await fetch(`http://localhost:${ben.port}/oauth/sso/callback?error=x&error_description=<b>hm</b>`)).text()).not.toContain(
    'hm',
  );

  await signInAt(ann, identity, 'ann.other@quill.example');
  expect(await ann.api(ssoMembers, {})).toMatchObject({
    members: [
      { seatEmail: 'ann@quill.example', signedInAs: 'ann.other@quill.example', current: true },
      { seatEmail: 'ben@quill.example', current: true },
    ],
  });

  // It runs out, and another client makes it count for nothing.
  const now = Date.now();
  ben.now = () => now + 2 * dayMs;
  expect(await ben.api(ssoStatus, {})).toMatchObject({ signedIn: false, expired: true });
  ben.now = () => now;
  await ann.api(setSsoPolicy, { sso: { ...settings, clientId: 'another' } });
  expect(await ann.api(ssoMembers, {})).toMatchObject({ members: [{ at: 0, current: false }, { validUntil: 0 }] });
  await ben.saveConfig({ mailboxesRead: ['ben@quill.example'] });
  await ben.use(sso).refresh();
  expect(await ben.api(ssoStatus, {})).toMatchObject({ signedIn: false, expired: false, email: '', mailEnded: true });
  expect((await ben.request('/api/config')).status).toBe(423);

  const slashed = await startIdentity(clientId, callbacks, '/', 'preferred_username');
  onTestFinished(() => slashed.close());
  await ann.api(setSsoPolicy, { sso: { ...settings, issuer: `${slashed.issuer}/.well-known/openid-configuration` } });
  await ben.use(sso).refresh();
  expect((await signInAt(ben, slashed, 'ben@quill.example'))[1]).toContain('As ben@quill.example');
});

test('a website that is no sign-in provider is told as that', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.use(sso).keep({ sso: { issuer: 'https://quill.example', clientId } });
  app.fetch = async () => new Response('<!doctype html><title>Quill</title>');
  expect(await app.api(ssoStart, {})).toEqual({ ok: false, error: 'the sign-in provider gave no sign-in address' });
});

test('the mailbox address that a sign-in filled in follows the account, and one of the user’s own stays', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const asked = { clientId, clientSecret: '', calendar: true, mail: true, directory: false };
  const scope = 'https://www.googleapis.com/auth/gmail.modify';
  const signIn = async (email: string, granted = scope, refresh_token = 'r'): Promise<unknown> => {
    const { change, outcomes } = keepGoogle(app, asked, { access_token: 'a', refresh_token, scope: granted }, email);
    await app.saveConfig(change);
    return [outcomes.mail, app.loadConfig().gmailEmail];
  };
  const calendar = 'https://www.googleapis.com/auth/calendar.events';
  expect(await signIn('ann@quill.example')).toEqual(['connected', 'ann@quill.example']);
  // Google gives no new lasting grant to an account that has one, and the one held is another account's.
  expect(await signIn('ann.hale@quill.example', scope, '')).toEqual(['not granted', 'ann@quill.example']);
  expect(await signIn('ann.hale@quill.example')).toEqual(['connected', 'ann.hale@quill.example']);
  expect(await signIn('Ann.Hale@quill.example', scope, '')).toEqual(['refreshed', 'Ann.Hale@quill.example']);
  expect(await signIn('ann.hale@quill.example', calendar)).toEqual(['not granted', '']);
  await app.saveConfig({ gmailEmail: 'sales@quill.example' });
  expect(await signIn('ann@quill.example')).toEqual(['connected', 'sales@quill.example']);
  expect(await signIn('ann@quill.example', calendar)).toEqual(['not granted', 'sales@quill.example']);
});

test('a connection that Google has ended is none, and the next sign-in makes a new one', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const wanted = { calendar: false, mail: true, directory: false };
  const asked = { ...wanted, clientId, clientSecret: 'old' };
  const scope = 'https://www.googleapis.com/auth/gmail.modify';
  const settings = { issuer: googleIssuer, clientId, clientSecret: 'old', ...wanted };
  await app.use(sso).keep({ sso: settings });
  const connect = async (refresh_token?: string): Promise<unknown> => {
    const given = { access_token: 'a', scope, ...(refresh_token && { refresh_token }) };
    const { change, outcomes } = keepGoogle(app, asked, given, 'ann@quill.example');
    await app.saveConfig(change);
    return [outcomes.mail, app.use(sso).status().mailOn];
  };
  const now = Date.now();
  app.now = () => now - 7 * dayMs;
  expect(await connect('r')).toEqual(['connected', true]);
  app.now = () => now;
  const lost = { at: new Date(now).toISOString(), days: 7, likelyTesting: true };
  await app.saveConfig(({ googleOAuth }) => ({ googleOAuth: { ...googleOAuth, lost } }));
  expect(isHeld(app.loadConfig(), clientId, wanted)).toBe(false);
  // The grant that has ended opens nothing, though it is still there.
  expect(await connect()).toEqual(['not granted', false]);
  expect(await connect('r2')).toEqual(['connected', true]);
  expect(app.loadConfig().googleOAuth).toMatchObject({ refreshToken: 'r2', connectedAt: lost.at });
  expect(isHeld(app.loadConfig(), clientId, wanted)).toBe(true);
  expect(isHeld({ ...app.loadConfig(), mailTrouble: { 'ann@quill.example': 'Google no longer lets the app in' } }, clientId, wanted)).toBe(
    false,
  );

  await app.use(sso).keep({ sso: { ...settings, clientSecret: 'new' } });
  expect(app.loadConfig().googleOAuth).toMatchObject({ refreshToken: 'r2', clientSecret: 'new' });
});

test('the rules hold on a new colleague’s computer as soon as it has joined', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben, cy] = world.installs;
  await ann.api(mintKey, {});
  await ann.api(setSsoPolicy, { security: { blockExports: true } });
  const invite = await ann.api(teamInvite, { email: 'ben@quill.example' });
  expect(await ben.api(joinTeam, { invite: invite.ok ? invite.invite : '' })).toMatchObject({ ok: true });
  const off = { off: expect.stringContaining('turned off exports') };
  expect(await ben.api(exportsState, {})).toMatchObject(off);

  // A colleague who came by the company's short code holds no key of the organization, and its rules all the same.
  await ann.api(setPolicy, { joinOpen: true });
  const shared = await ann.api(rotateCode, {});
  expect(await cy.api(claimCode, { code: shared.ok ? shared.joinCode : '' })).toMatchObject({ ok: true });
  expect(await cy.api(exportsState, {})).toMatchObject(off);
  const callbacks = [ann, cy].map(({ port }) => `http://localhost:${port}/oauth/sso/callback`);
  const identity = await startIdentity(clientId, callbacks);
  onTestFinished(() => identity.close());
  await ann.api(setSsoPolicy, { sso: { issuer: identity.issuer, clientId, required: true } });
  await cy.use(sso).refresh();
  expect(await cy.api(policyStatus, {})).toMatchObject({ reasons: [{ code: 'sso' }] });
  expect((await signInAt(cy, identity, 'cy@quill.example'))[1]).toContain('As cy@quill.example');
  expect(await cy.api(policyStatus, {})).toMatchObject({ blocked: false });
  await signInAt(ann, identity, 'ann@quill.example');
  // They end with the membership.
  expect(await ann.api(setMemberStatus, { installId: cy.loadConfig().installId ?? '', status: 'inactive' })).toEqual({ ok: true });
  await cy.use(sso).refresh();
  expect(await cy.api(exportsState, {})).toMatchObject({ off: '' });
});
