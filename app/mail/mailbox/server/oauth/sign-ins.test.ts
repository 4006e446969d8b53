import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { startGoogle, type Google } from '../../../../../services/stand-ins/google.ts';
import { startMicrosoft, type Microsoft } from '../../../../../services/stand-ins/microsoft.ts';
import { startStandIn, type Given, type Received, type StandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { disconnectAccount, googleAuthUrl, googleStatus, outlookStatus, salesforceAuthUrl } from '../../shared/sign-ins.ts';
import { crmSignIns, tokens } from '../door.ts';
import { mailbox } from '../index.ts';

let app: TestApp;
let google: Google;
let microsoft: Microsoft;
beforeEach(async () => {
  [app, google, microsoft] = await Promise.all([startTestApp([mailbox]), startGoogle(), startMicrosoft()]);
  await app.saveConfig({ ...google.settings, ...microsoft.settings });
});
afterEach(async () => {
  await Promise.all([app.close(), google.close(), microsoft.close()]);
});

const minute = 60_000;
const comeBack = async (path: string, query: Record<string, string | null>): Promise<number> =>
  (await fetch(`http://localhost:${app.port}${path}?${new URLSearchParams(query as Record<string, string>)}`)).status;
const startOf = async (service: string): Promise<URL> =>
  new URL((await app.request(`/api/${service}/oauth/start`, { redirect: 'manual' })).headers.get('location') ?? '');
const formOf = ({ body }: Received): Record<string, string> => Object.fromEntries(new URLSearchParams(body));

test('Outlook is connected by the sign-in that the app began, and by no other', async () => {
  expect((await app.request('/api/outlook/oauth/start')).status).toBe(400);
  expect(await app.api(outlookStatus, {})).toEqual({ connected: false, account: '', clientIdSet: false });
  await app.saveConfig({ outlookClientId: 'client', outlookTenant: 'quill.example' });

  const page = await startOf('outlook');
  expect(page.pathname).toBe('/quill.example/oauth2/v2.0/authorize');
  const { state, code_challenge: challenge, ...asked } = Object.fromEntries(page.searchParams);
  expect(asked).toMatchObject({
    client_id: 'client',
    redirect_uri: `http://localhost:${app.port}/oauth/outlook`,
    scope: expect.stringContaining('Mail.Send'),
  });

  expect(await comeBack('/oauth/outlook', { code: 'stolen', state: 'made up' })).toBe(403);
  expect(await comeBack('/oauth/google', { code: 'code', state: state! })).toBe(403);
  expect(app.loadConfig().outlookOAuth).toBeUndefined();
  expect(await comeBack('/oauth/outlook', { code: 'code', state: state! })).toBe(200);
  expect(await comeBack('/oauth/outlook', { code: 'code', state: state! })).toBe(403);

  const exchange = formOf(microsoft.received[0]!);
  expect(exchange).toMatchObject({ grant_type: 'authorization_code', code: 'code', redirect_uri: asked['redirect_uri'] });
  expect(createHash('sha256').update(exchange['code_verifier']!).digest('base64url')).toBe(challenge);
  const connected = { connected: true, account: 'Me@Quill.example', clientIdSet: true };
  expect(await app.api(outlookStatus, {})).toEqual({ ...connected, connectedAt: expect.any(String) });
});

test('an access token is used until a minute before it ends; what renews it is kept', async () => {
  const { _graphToken } = app.use(tokens);
  await expect(_graphToken()).rejects.toThrow('Outlook is not connected');
  const signIn = { refreshToken: 'first', accessToken: 'stored', expiresAt: Date.now() + 2 * minute, account: 'me@quill.example' };
  await app.saveConfig({ outlookOAuth: signIn, outlookClientId: 'client' });
  expect(await _graphToken()).toBe('stored');
  await app.saveConfig({ outlookOAuth: { ...signIn, expiresAt: Date.now() + minute - 1 } });
  expect(await _graphToken()).toBe('graph-access');
  expect(formOf(microsoft.received[0]!)).toMatchObject({ client_id: 'client', refresh_token: 'first', grant_type: 'refresh_token' });
  expect(app.loadConfig().outlookOAuth).toMatchObject({ refreshToken: 'graph-refresh', account: 'me@quill.example' });
  expect(app.loadConfig().outlookOAuth!.expiresAt).toBeGreaterThan(Date.now() + 59 * minute);
});

test('who changed their Microsoft password is told to connect Outlook again, in the same words each time', async () => {
  let trace = 0;
  const refusing = await startStandIn([
    [
      /token$/,
      () => {
        const said = `AADSTS50173: The provided grant has expired.\r\nTrace ID: ${(trace += 1)}\r\nTimestamp: 2026-12-30 10:00:0${trace}Z`;
        return { status: 400, json: { error: 'invalid_grant', error_description: said } };
      },
    ],
  ]);
  await app.saveConfig({ microsoftSignInUrl: refusing.url, outlookOAuth: { refreshToken: 'first', account: 'me@quill.example' } });
  const sentence = 'Microsoft has ended this sign-in. Connect it again in the settings. (AADSTS50173: The provided grant has expired.)';
  for (const _ of [1, 2]) await expect(app.use(tokens)._graphToken()).rejects.toThrow(new Error(sentence));
  await refusing.close();
});

test('a refresh that was under way does not mix with the account that the user connected meanwhile', async () => {
  await app.saveConfig({ outlookOAuth: { refreshToken: 'first', account: 'first@quill.example' } });
  const token = app.use(tokens)._graphToken();
  const second = { refreshToken: 'second', accessToken: 'of second', account: 'second@quill.example' };
  await app.saveConfig({ outlookOAuth: second });
  await token;
  expect(app.loadConfig().outlookOAuth).toEqual(second);
});

test('Google is connected for the calendar; once it ends the connection, that is noted once', async () => {
  await app.saveConfig({ googleClientId: 'client', googleClientSecret: 'secret' });
  const signIn = async (): Promise<number> => {
    const answer = await app.api(googleAuthUrl, {});
    return comeBack('/oauth/google', { code: 'code', state: answer.ok ? new URL(answer.url).searchParams.get('state') : '' });
  };
  // Who ticks no box on Google's page has signed in, and allowed nothing.
  const { allowed } = google;
  google.allowed = 'openid https://www.googleapis.com/auth/userinfo.email';
  expect([await signIn(), await app.api(googleStatus, {})]).toEqual([400, { connected: false, email: '' }]);
  google.allowed = allowed;
  expect(await signIn()).toBe(200);
  expect(await app.api(googleStatus, {})).toEqual({ connected: true, email: 'me@gmail.com', connectedAt: expect.any(String) });
  const { _googleToken, _gmApiMailReady } = app.use(tokens);
  expect(_gmApiMailReady(app.loadConfig())).toBe(false);

  const connectedAt = new Date(Date.now() - 7 * 24 * 60 * minute).toISOString();
  await app.saveConfig(({ googleOAuth }) => ({ googleOAuth: { ...googleOAuth, connectedAt, expiresAt: 0 } }));
  google.refusal = 'invalid_grant';
  await expect(_googleToken()).rejects.toThrow('invalid_grant');
  await expect(_googleToken()).rejects.toThrow('invalid_grant');
  expect(app.loadConfig().googleOAuth!.lost).toMatchObject({ days: 7, likelyTesting: true });
  expect(app.lines.filter((line) => line.startsWith('[google]'))).toEqual([
    '[google] Google ended this connection after 7 days (the app is probably still in Testing)',
  ]);
  google.refusal = '';
  expect(await _googleToken()).toBe('google-access');
  expect(app.loadConfig().googleOAuth!.lost).toBeUndefined();
});

test('Dynamics has a token for each environment, asked for once', async () => {
  await app.saveConfig({ outlookClientId: 'client' });
  const { _dynToken } = app.use(crmSignIns);
  await expect(_dynToken(undefined, 'https://a.example')).rejects.toThrow(
    'Dynamics is not connected -- sign in from Settings -> Migrate & sync',
  );
  expect(await comeBack('/oauth/outlook', { code: 'code', state: (await startOf('dynamics')).searchParams.get('state') })).toBe(200);
  expect(app.loadConfig()).toMatchObject({ dynOAuth: { refreshToken: 'graph-refresh', clientId: 'client' } });
  expect(app.loadConfig().outlookOAuth).toBeUndefined();

  microsoft.received.length = 0;
  for (const environment of ['https://a.example', 'https://a.example/', 'https://b.example']) await _dynToken(undefined, environment);
  expect(microsoft.received.map((asked) => formOf(asked)['scope'])).toEqual([
    'https://a.example/user_impersonation offline_access',
    'https://b.example/user_impersonation offline_access',
  ]);
});

test('Salesforce is asked again once when its access token has ended', async () => {
  let answer: Given = { json: { ok: 1 } };
  const salesforce: StandIn = await startStandIn([
    [/ \/services\/oauth2\/token$/, () => ({ json: { access_token: 'fresh', refresh_token: 'lasting', instance_url: salesforce.url } })],
    [/./, () => answer],
  ]);
  await app.saveConfig({ sfLoginHost: salesforce.url, sfClientId: 'key', sfClientSecret: 'secret' });
  const address = await app.api(salesforceAuthUrl, {});
  const state = address.ok ? new URL(address.url).searchParams.get('state') : '';
  expect(await comeBack('/oauth/salesforce', { code: 'code', state })).toBe(200);

  const { _sfApi } = app.use(crmSignIns);
  expect(await _sfApi('/services/data')).toEqual({ ok: 1 });
  const refusals: [Given, string][] = [
    [{ status: 401, json: [{ errorCode: 'INVALID_SESSION_ID' }] }, 'Salesforce API HTTP 401: INVALID_SESSION_ID'],
    [{ status: 400, json: [{ message: 'no such field', errorCode: 'X' }] }, 'Salesforce API HTTP 400: no such field'],
    [{ status: 500, json: {} }, 'Salesforce API HTTP 500'],
  ];
  for (const [given, why] of refusals) {
    answer = given;
    salesforce.received.length = 0;
    await expect(_sfApi('/services/data')).rejects.toThrow(new Error(why));
    const paths = salesforce.received.map(({ path }) => path);
    expect(paths).toEqual(given.status === 401 ? ['/services/data', '/services/oauth2/token', '/services/data'] : ['/services/data']);
  }
  await salesforce.close();
});

test.each([
  ['Me@quill.example', ''],
  ['other@quill.example', 'old'],
])('who disconnects Outlook from %s is not read by its old password', async (account, left) => {
  await app.saveConfig({ gmailEmail: 'me@quill.example', gmailAppPassword: 'old', outlookOAuth: { refreshToken: 'graph', account } });
  await app.api(disconnectAccount, { account: 'outlook' });
  const { outlookOAuth, gmailAppPassword = '' } = app.loadConfig();
  expect([outlookOAuth, gmailAppPassword]).toEqual([undefined, left]);
});

test('whose mail comes by the company’s Google sign-in keeps it when they disconnect the calendar', async () => {
  const company = { refreshToken: 'company', email: 'me@quill.example', via: 'sso', mail: true, calendar: true };
  await app.saveConfig({ googleClientId: 'client', googleOAuth: company });
  expect(await app.api(googleAuthUrl, {})).toMatchObject({ ok: false, error: expect.stringContaining('would end it') });
  expect(await app.api(googleStatus, {})).toMatchObject({ connected: true });
  await app.api(disconnectAccount, { account: 'google' });
  expect(await app.api(googleStatus, {})).toMatchObject({ connected: false });
  expect(app.use(tokens)._gmApiMailReady(app.loadConfig())).toBe(true);
  // Once Google has ended it, the company's sign-in renews it, and no connection of one's own.
  const lost = { at: '', days: 7, likelyTesting: true };
  await app.saveConfig({ googleOAuth: { ...company, lost } });
  expect(await app.api(googleStatus, {})).toEqual({ connected: false, email: company.email });
  await app.saveConfig({ googleOAuth: { ...company, mail: false } });
  await app.api(disconnectAccount, { account: 'google' });
  expect(app.loadConfig().googleOAuth).toBeUndefined();
});
