import { createHash, randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import type { Refused } from '#core/shared/route.ts';
import { newKeyPair, shareKeys } from '#team/sharing/server/door.ts';
import { trackingSync } from '#outreach/tracking/shared/tracking.ts';
import { ROTATABLE, type Rotatable, type Rotated } from '../shared/key-rotation.ts';

/** Each replaces its key, tells whoever must know, and gives the new key's public face. */
const rotations: Record<Rotatable, { replace(app: App): Promise<string>; tell(app: App): Promise<unknown> }> = {
  share: { replace: replaceShareKey, tell: (app) => app.use(shareKeys).publish() },
  track: { replace: replaceTrackKey, tell: registerTrack },
};

export async function _keyRotate(key: string, app: App): Promise<Rotated | Refused> {
  const known = ROTATABLE.find((name) => name === key);
  if (!known) return { ok: false, error: `The key “${key}” can’t be replaced here.` };
  const face = await rotations[known].replace(app);
  app.log(`[security] the ${known} key was replaced`);
  const fingerprint = createHash('sha256').update(face).digest('hex');
  try {
    await rotations[known].tell(app);
    return { ok: true, key: known, fingerprint };
  } catch (error) {
    const untold = error instanceof Error ? error.message : String(error);
    app.log(`[security] the new ${known} key could not be made known: ${untold}`);
    return { ok: true, key: known, fingerprint, untold };
  }
}

/** What was sealed for the old key and still waits to be pulled opens with it, so it is retired and not dropped. */
async function replaceShareKey(app: App): Promise<string> {
  const pair = await newKeyPair();
  await app.saveConfig(({ e2ePrivKey, e2ePrevKeys = [] }) => ({
    ...pair,
    e2ePrevKeys: e2ePrivKey ? [...e2ePrevKeys, { priv: e2ePrivKey }] : e2ePrevKeys,
  }));
  return pair.e2ePubKey;
}

async function replaceTrackKey(app: App): Promise<string> {
  const trackLinkKey = randomBytes(32).toString('hex');
  await app.saveConfig({ trackLinkKey });
  return trackLinkKey;
}

async function registerTrack(app: App): Promise<void> {
  const synced = await app.api(trackingSync, {});
  if (!synced.ok) throw new Error(synced.error);
}
