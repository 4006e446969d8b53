import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import type { PinnedKeys } from '../../shared/config.ts';
import { _transportProxyUrl } from '../../shared/transport-settings.ts';
import { plainAddress, type KeyNode, type RecipientKey } from '../../shared/transport.ts';
import type { LastPull, ShareKeys } from '../door.ts';
import { askDatabase, askRelay } from '../transport/calls.ts';
import { _e2eEmailKey, newKeyPair } from './key-pair.ts';

const [minute, hour, day] = [60_000, 3_600_000, 86_400_000];
const publishing = 'Publish the key that colleagues seal their shares with';
const lookingUp = 'Look up the key that a share is sealed with';

const nodePath = (address: string): string => `/pubkeys/${_e2eEmailKey(address)}.json`;
const knowsRelay = (config: Config): boolean => Boolean(_transportProxyUrl(config) && config.appToken);

async function readNode(app: App, address: string): Promise<KeyNode> {
  if (knowsRelay(app.loadConfig())) return askRelay<KeyNode>(app, lookingUp, 'pubKeys', { address });
  return (await askDatabase<KeyNode | null>(app, lookingUp, 'GET', nodePath(address))) ?? {};
}

async function publishedKeys(app: App, address: string): Promise<RecipientKey[]> {
  const { pub = '', installId = '', keys = [{ pub, installId }] } = await readNode(app, address);
  return keys.filter((key) => key.pub);
}

const pinsIn = (pinned?: PinnedKeys): Map<string, string> =>
  new Map(pinned ? [[pinned.installId, pinned.pub], ...Object.entries(pinned.others ?? {})] : []);

function _e2eSetPin({ e2ePinnedKeys }: Config, emailKey: string, pins: Map<string, string>, at: string): Config {
  const [[installId, pub] = ['', ''], ...others] = pins;
  return { e2ePinnedKeys: { ...e2ePinnedKeys, [emailKey]: { pub, installId, at, others: Object.fromEntries(others) } } };
}

const otherWarnings = ({ e2eKeyChangeWarnings = [] }: Config, emailKey: string): NonNullable<Config['e2eKeyChangeWarnings']> =>
  e2eKeyChangeWarnings.filter((warning) => warning.emailKey !== emailKey);

async function _e2eRecordKeyWarning(app: App, email: string, emailKey: string, newInstallId: string): Promise<void> {
  const standing = app.loadConfig().e2eKeyChangeWarnings?.find((warning) => warning.emailKey === emailKey);
  if (standing?.newInstallId === newInstallId) return;
  app.log(
    `[e2e] published public key for ${email} changed since first use — keeping the pinned key. Re-pin (Settings) to accept the new key.`,
  );
  const warning = { email, emailKey, newInstallId, at: new Date(app.now()).toISOString() };
  await app.saveConfig((now) => ({ e2eKeyChangeWarnings: [...otherWarnings(now, emailKey), warning] })).catch(() => {});
}

/** Each install's key is trusted as it was first seen. */
async function _e2eFetchPubKeys(app: App, given: string): Promise<RecipientKey[]> {
  const [address, emailKey] = [plainAddress(given), _e2eEmailKey(given)];
  const published = await publishedKeys(app, address);
  const config = app.loadConfig();
  const pins = pinsIn(config.e2ePinnedKeys?.[emailKey]);
  const isOwn = ({ installId }: RecipientKey): boolean => installId === config.installId && address === plainAddress(config.userEmail);
  const strangers = published.filter((key) => !isOwn(key));
  const unpinned = strangers.filter(({ installId }) => !pins.has(installId));
  for (const { installId, pub } of unpinned) pins.set(installId, pub);
  if (unpinned.length) await app.saveConfig((now) => _e2eSetPin(now, emailKey, pins, new Date(app.now()).toISOString())).catch(() => {});
  const changed = strangers.find(({ installId, pub }) => pins.get(installId) !== pub);
  if (changed) await _e2eRecordKeyWarning(app, address, emailKey, changed.installId);
  return published.map((key) => ({ installId: key.installId, pub: (isOwn(key) ? config.e2ePubKey : pins.get(key.installId)) ?? key.pub }));
}

export async function pinAnew(app: App, address: string): Promise<{ ok: true } | Refused> {
  const published = await publishedKeys(app, plainAddress(address));
  if (!published.length) return { ok: false, error: 'That address has published no key.' };
  const emailKey = _e2eEmailKey(address);
  const pins = new Map(published.map(({ installId, pub }) => [installId, pub]));
  await app.saveConfig((now) => ({
    ..._e2eSetPin(now, emailKey, pins, new Date(app.now()).toISOString()),
    e2eKeyChangeWarnings: otherWarnings(now, emailKey),
  }));
  return { ok: true };
}

export function agoOf(ms: number): string {
  if (ms < minute) return 'under a minute ago';
  const [unit, name] = ms < hour ? [minute, 'minute'] : ms < day ? [hour, 'hour'] : [day, 'day'];
  return `${counted(Math.round(ms / unit), name)} ago`;
}

/** Every pull publishes, so the time of the key is that of the last pull. */
async function _e2eLastPullAt(app: App, address: string): Promise<LastPull> {
  const { at = '', installId } = await readNode(app, plainAddress(address)).catch((): KeyNode => ({}));
  const ms = app.now() - Date.parse(at);
  return ms >= 0 ? { at, ago: agoOf(ms), ms, installId } : { at, ago: '', ms: -1, installId };
}

/** What is published is read from the stored configuration, so a pair whose save failed is never made known. */
async function _e2ePublishPubKey(app: App): Promise<void> {
  const config = app.loadConfig();
  const { e2ePubKey: pub, userEmail = '' } = config;
  if (!pub || !userEmail.trim()) return;
  const directly = async (): Promise<unknown> => {
    const installId = await app.use(installIdentity)._ensureInstallId();
    return askDatabase(app, publishing, 'PUT', nodePath(userEmail), { pub, installId, at: new Date(app.now()).toISOString() });
  };
  if (!knowsRelay(config)) return void (await directly());
  await askRelay(app, publishing, 'publishPubKey', { pub }).catch((refusal: unknown) => directly().catch(() => Promise.reject(refusal)));
}

/** Without `pub` the key comes down. Where the relay doesn't do it, the database is written. */
async function setDeviceKey(app: App, deviceId: string, pub?: string): Promise<boolean> {
  const config = app.loadConfig();
  if (!config.userEmail) return false;
  const path = `/pubkeys/${_e2eEmailKey(config.userEmail)}/devices/${encodeURIComponent(deviceId)}.json`;
  const node = pub ? { pub, at: new Date(app.now()).toISOString(), via: config.installId, device: true } : undefined;
  const directly = (): Promise<unknown> => askDatabase(app, publishing, node ? 'PUT' : 'DELETE', path, node);
  const sent = pub ? { deviceId, pub } : { deviceId, remove: true };
  return (knowsRelay(config) ? askRelay(app, publishing, 'publishDeviceKey', sent).catch(directly) : directly()).then(
    () => true,
    () => false,
  );
}

export function makeShareKeys(app: App): ShareKeys {
  let making: Promise<void> | undefined;
  const hasPair = ({ e2ePrivKey, e2ePubKey }: Config): boolean => Boolean(e2ePrivKey && e2ePubKey);

  async function makePair(): Promise<void> {
    try {
      const pair = await newKeyPair();
      await app.saveConfig((now) => (hasPair(now) || app.config.isLocked() ? {} : pair));
    } catch (error) {
      app.log(`[e2e] keygen failed: ${reasonOf(error)}`);
    }
    making = undefined;
  }

  return {
    async _e2eEnsureKeys() {
      // Behind the App Lock the real pair only reads as missing.
      if (!hasPair(app.loadConfig()) && !app.config.isLocked()) await (making ??= makePair());
    },
    publish: () => _e2ePublishPubKey(app),
    _e2eFetchPubKeys: (address) => _e2eFetchPubKeys(app, address),
    _devPublishKey: (deviceId, pub) => setDeviceKey(app, deviceId, pub),
    _devUnpublishKey: (deviceId) => setDeviceKey(app, deviceId),
    _e2eLastPullAt: (address) => _e2eLastPullAt(app, address),
  };
}
