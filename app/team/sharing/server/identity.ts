// The address that this install shares as: a code mailed to it earns the app token.
import { lookup } from 'node:dns/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import type { Refused } from '#core/shared/route.ts';
import { installIdentity, workNetwork } from '#frame/security/server/door.ts';
import { profileOf } from '#team/usage/shared/signup.ts';
import { diagnose, enroll, verify } from '../shared/transport-routes.ts';
import { plainAddress } from '../shared/transport.ts';
import { shareKeys, transport } from './door.ts';

const purpose = 'Verify the address that you share as';
const said = z.string().trim().optional();
const email = z.string().transform(plainAddress).pipe(z.email('Enter a whole email address.'));
/** People paste the line of the mail that holds their code, or all of it. */
const mailedCode = z
  .string()
  .trim()
  .min(1)
  .transform((pasted) => /(?<!\d)\d{3}\s?\d{3}(?!\d)/.exec(pasted)?.[0] ?? pasted);

async function signUpAddresses(app: App): Promise<string[]> {
  await app.use(transport)._ensurePlatformConfig();
  const config = app.loadConfig();
  return [address(config, 'transportProxyUrl'), address(config, 'transportProxyUrlAlt')].filter(Boolean);
}

async function askSignUp<Answer>(app: App, addresses: string[], sent: object): Promise<(Answer & { ok: true }) | Refused> {
  if (!addresses.length) return { ok: false, error: noAddress('transportProxyUrl') };
  const posted = await app.use(workNetwork).post(purpose, addresses, sent);
  if (!posted.ok) return posted;
  try {
    const said = JSON.parse(posted.body);
    return said.ok === true ? said : { ok: false, error: String(said.error ?? `HTTP ${posted.status}`) };
  } catch {
    return { ok: false, error: `Something other than the sign-up server answered (HTTP ${posted.status}).` };
  }
}

async function checkConnection(app: App): Promise<{ ok: boolean; lines: string[] }> {
  const addresses = await signUpAddresses(app);
  if (!addresses.length) return { ok: false, lines: [noAddress('transportProxyUrl')] };
  const { url: proxy, pac } = await app.use(workNetwork)._sysProxy();
  const lines = [
    proxy ? `This computer uses the proxy ${URL.parse(proxy)?.host}.` : `This computer uses ${pac ? 'an automatic' : 'no'} proxy.`,
  ];
  for (const url of addresses) {
    const host = URL.parse(url)?.hostname ?? url;
    lines.push(
      await lookup(host).then(
        (found) => `${host} is at ${found.address}.`,
        (error: unknown) => `${host} could not be looked up: ${reasonOf(error)}`,
      ),
    );
    const said = await askSignUp(app, [url], { op: 'ping' });
    lines.push(said.ok ? `${host} answered.` : `${host} did not answer: ${said.error}`);
    if (said.ok) return { ok: true, lines };
  }
  return { ok: false, lines };
}

export const answerIdentity: Answered[] = [
  answer(enroll, { email, name: z.string().optional() }, async (sent, app) =>
    askSignUp<{ sent: boolean }>(app, await signUpAddresses(app), { op: 'enroll', ...sent }),
  ),
  answer(verify, { email, code: mailedCode, name: said, company: said, phone: said }, async (given, app) => {
    const { email, code, name, company, phone } = given;
    const installId = await app.use(installIdentity)._ensureInstallId();
    const config = app.loadConfig();
    const { userEmail, appToken } = config;
    const before = userEmail && appToken ? { email: plainAddress(userEmail), token: appToken } : undefined;
    // The welcome leaves as soon as the code is right, and greets by name.
    const profile = profileOf({
      ...config,
      ...(name && { userName: name }),
      ...(company && { companyName: company }),
      ...(phone && { userPhone: phone }),
    });
    const sent = { op: 'verify', email, code, installId, before, profile };
    const verified = await askSignUp<{ token: string }>(app, await signUpAddresses(app), sent);
    if (!verified.ok) return verified;
    await app.saveConfig({ userEmail: email, appToken: verified.token, appTokenRefused: false, ...(name && { userName: name }) });
    // From now on others can seal for this address; should this fail, the next pull publishes.
    const keys = app.use(shareKeys);
    await keys._e2eEnsureKeys();
    await keys.publish().catch(() => {});
    if (before && before.email !== email)
      for (const moved of app.gather('addressMoved')) await moved({ from: before.email, to: email, installId, isOwn: true }, app);
    return { ok: true };
  }),
  answer(diagnose, {}, (_, app) => checkConnection(app)),
];
