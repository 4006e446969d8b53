// Readers' accounts, which Firebase Authentication keeps. The settings are SIGN_IN_KEY (the project's web API key, which is
// public) and SIGN_IN_DOMAIN; SIGN_IN_URL points at another server.
import { hashOf } from '../callers.ts';
import { forAnyone, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { minute, spend } from './room.ts';

const trustedMs = 5 * minute;
const lookUps = { most: 60, perMs: minute };
/** An open page sends its ID token every few seconds: each is looked up once in a while. */
const caches = new WeakMap<Cloud, Map<string, { email: string; untilMs: number }>>();

interface LookedUp {
  users?: { email?: string; emailVerified?: boolean; disabled?: boolean }[];
}

async function lookUp(cloud: Cloud, idToken: string): Promise<string> {
  const key = cloud.setting('SIGN_IN_KEY');
  if (!key) return '';
  const url = `${cloud.setting('SIGN_IN_URL') ?? 'https://identitytoolkit.googleapis.com'}/v1/accounts:lookup?key=${encodeURIComponent(key)}`;
  const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ idToken }) };
  const answer = await fetch(url, { ...init, signal: AbortSignal.timeout(10_000) }).catch(() => undefined);
  if (!answer?.ok && answer?.status !== 400) throw new Refusal(502, 'Your sign-in could not be checked. Try again in a moment.');
  const [user] = ((await answer.json()) as LookedUp).users ?? [];
  return user?.emailVerified && !user.disabled ? (user.email?.toLowerCase() ?? '') : '';
}

/** The verified address of the account that an ID token was issued to; empty for any other token. */
export async function accountAddress(cloud: Cloud, idToken: string, from: string): Promise<string> {
  const cache = caches.get(cloud) ?? caches.set(cloud, new Map()).get(cloud)!;
  const known = cache.get(hashOf(idToken));
  if (known && known.untilMs > cloud.now()) return known.email;
  spend(cloud, `account ${from}`, lookUps);
  const email = await lookUp(cloud, idToken);
  for (const [hash, { untilMs }] of cache) if (untilMs <= cloud.now()) cache.delete(hash);
  if (email) cache.set(hashOf(idToken), { email, untilMs: cloud.now() + trustedMs });
  return email;
}

export const accountEndpoints: Endpoint[] = [
  forAnyone({ method: 'GET', path: '/__/firebase/init.json' }, {}, (_, cloud) => ({
    apiKey: cloud.setting('SIGN_IN_KEY'),
    authDomain: cloud.setting('SIGN_IN_DOMAIN'),
  })),
];
