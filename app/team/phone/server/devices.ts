// Pairs a phone by a one-time code, here or at the relay. Only hashes of codes and tokens are kept or sent.
import { randomInt } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tokenHash as _devHash, tokensMatch } from '#core/server/http/secret.ts';
import type { Asked } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import type { Device, Devices } from '#core/shared/lan.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { isRsaKey, shareKeys, transport } from '#team/sharing/server/door.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import {
  _devCfg,
  _devPublic,
  claimPairCode,
  deviceStatus,
  listDevices,
  mintPairCode,
  revokeDevice,
  type Claim,
  type PairingCode,
  type PublicDevice,
} from '../shared/devices.ts';
import { newToken, whereabouts } from './lan-tokens.ts';

const codeMs = 10 * 60_000;
const spentKeptMs = 86_400_000;
const seenGapMs = 5 * 60_000;
const shortestToken = 20;
/** A phone gives up after 1.5 seconds; whoever looks at the screen waits longer. */
const patience = { phone: 1200, person: 5000 };
/** Without the letters and digits that look alike. */
const codeAlphabet = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const purpose = 'Pair a phone, or take one off';

const timeOf = (ms: number): string => new Date(ms).toISOString();
const fingerprintOf = (pub: string): string => _devHash(pub).slice(0, 8);

export function changeDevices(app: App, change: (now: Required<Devices>) => Devices): Promise<unknown> {
  return app.saveConfig((config) => ({ devices: { ..._devCfg(config), ...change(_devCfg(config)) } }));
}

const changeDevice = (app: App, id: string, fields: Partial<Device>): Promise<unknown> =>
  changeDevices(app, ({ devices }) => ({ devices: devices.map((device) => (device.id === id ? { ...device, ...fields } : device)) }));

export function isInCloud(config: Config): boolean {
  return Boolean(config.userEmail && config.appToken && _transportProxyUrl(config));
}

/** Whether the relay did it. */
async function tell(app: App, op: string, sent: object): Promise<boolean> {
  if (!isInCloud(app.loadConfig())) return false;
  return app
    .use(transport)
    .ask(purpose, op, sent)
    .then(
      () => true,
      () => false,
    );
}

/** On a wifi without internet the relay leaves everybody waiting, and pairing needs only the wifi. What it still does later, counts. */
const soon = (done: Promise<boolean>, patienceMs: number): Promise<boolean> =>
  Promise.race([done, wait(patienceMs, false, { ref: false })]);

const _devPairOfferCloud = (app: App, { hash, label }: PairingCode): Promise<boolean> =>
  tell(app, 'devicePairOffer', { codeHash: hash, label });
/** The code that it spent here is withdrawn there. */
const _devRegisterCloud = (app: App, { id, tokenHash }: Device, code: PairingCode): Promise<boolean> =>
  tell(app, 'registerDeviceInstall', { deviceId: id, tokenHash, codeHash: code.hash });
const _devUnregisterCloud = (app: App, deviceId: string): Promise<boolean> =>
  tell(app, 'registerDeviceInstall', { deviceId, remove: true });

export function _devCheckPairCode({ pending }: Required<Devices>, typed: string, now: number): { ok: true; row: PairingCode } | Refused {
  const row = pending.find(({ hash }) => tokensMatch(typed.trim().toUpperCase(), hash));
  if (!row) return { ok: false, error: 'that pairing code is not recognised' };
  if (row.usedAt) return { ok: false, error: 'that pairing code has already been used' };
  return Date.parse(row.expiresAt) > now ? { ok: true, row } : { ok: false, error: 'that pairing code has expired — mint a new one' };
}

export function _devFromToken(config: Config, given: string): Device | null {
  const token = given.trim();
  if (token.length < shortestToken) return null;
  return _devCfg(config).devices.find(({ revokedAt, tokenHash }) => !revokedAt && tokenHash && tokensMatch(token, tokenHash)) ?? null;
}

/** The phone whose token a request bears; its visit is noted. */
export async function callingDevice(app: App, { req }: Asked): Promise<Device | null> {
  const device = _devFromToken(app.loadConfig(), req.headers.authorization?.replace(/^Bearer /i, '') ?? '');
  if (device && app.now() - (Date.parse(device.lastSeenAt ?? '') || 0) > seenGapMs)
    await changeDevice(app, device.id, { lastSeenAt: timeOf(app.now()) });
  return device;
}

const spent = (pending: PairingCode[], hashes: (string | undefined)[], at: string): PairingCode[] =>
  pending.map((row) => (hashes.includes(row.hash) ? { usedAt: at, ...row } : row));

async function claim(
  { code, pub, platform }: Claim,
  app: App,
): Promise<{ ok: true; token: string; device: PublicDevice; desktopPub: string } | Refused> {
  const [token, createdAt] = [newToken(), timeOf(app.now())];
  const device: Device = { id: newId('Dev-', 8), platform, pub, fingerprint: fingerprintOf(pub), tokenHash: _devHash(token), createdAt };
  let checked = _devCheckPairCode(_devCfg(app.loadConfig()), code, app.now());
  if (!checked.ok) return checked;
  // Checked again in the turn that spends it: of two claims at once, one wins.
  await changeDevices(app, (now) => {
    checked = _devCheckPairCode(now, code, app.now());
    if (!checked.ok) return {};
    device.label = checked.row.label;
    return { pending: spent(now.pending, [checked.row.hash], createdAt), devices: [...now.devices, device] };
  });
  if (!checked.ok) return checked;
  const keys = app.use(shareKeys);
  const registering = Promise.all([_devRegisterCloud(app, device, checked.row), keys._devPublishKey(device.id, pub)]);
  const registered = registering.then(async ([cloud]) => {
    await changeDevice(app, device.id, { cloud });
    return cloud;
  });
  const [cloud] = await Promise.all([soon(registered, patience.phone), keys._e2eEnsureKeys()]);
  return { ok: true, token, device: _devPublic({ ...device, cloud }), desktopPub: app.loadConfig().e2ePubKey ?? '' };
}

interface CloudDevice extends Device {
  /** The code that it spent at the relay. */
  codeHash?: string;
}

/** Adopts the phones that this computer doesn't know. The key of a known one is kept as it was first seen. */
async function _devMergeCloudDevices(app: App, listed: CloudDevice[]): Promise<{ added: string[]; keyChanged: string[] }> {
  const known = new Map(_devCfg(app.loadConfig()).devices.map((device) => [device.id, device]));
  const added = listed.filter(({ id }) => !known.has(id));
  const keyChanged = listed.filter(({ id, pub }) => pub && known.has(id) && known.get(id)?.pub !== pub).map(({ id }) => id);
  if (keyChanged.length)
    app.log(`[device] published key changed for ${keyChanged.join(', ')} — keeping the key first seen. Re-pair to replace the device.`);
  const adopted = added.map(({ codeHash: _codeHash, ...device }) => ({
    ...device,
    fingerprint: fingerprintOf(device.pub ?? ''),
    cloud: true,
  }));
  const codes = added.map(({ codeHash }) => codeHash);
  if (added.length)
    await changeDevices(app, ({ devices, pending }) => ({
      devices: [...devices, ...adopted.filter(({ id }) => !devices.some((device) => device.id === id))],
      pending: spent(pending, codes, timeOf(app.now())),
    }));
  return { added: added.map(({ id }) => id), keyChanged };
}

/** Takes over the phones that spent their code at the relay. */
export async function _devSyncFromCloud(app: App): Promise<{ ok: boolean; added: string[]; keyChanged: string[] }> {
  const asked = app.use(transport).ask<{ devices: CloudDevice[] }>(purpose, 'listDeviceInstalls');
  const listed = (await asked.catch(() => undefined))?.devices;
  return listed ? { ok: true, ...(await _devMergeCloudDevices(app, listed)) } : { ok: false, added: [], keyChanged: [] };
}

/** Until this is done a lost phone fetches there what it was sent. Gives whether its key came down. */
async function takeOffRelay(app: App, id: string): Promise<boolean> {
  const [unpublished, isOff] = await Promise.all([app.use(shareKeys)._devUnpublishKey(id), _devUnregisterCloud(app, id)]);
  await changeDevice(app, id, { cloud: !(unpublished && isOff) });
  return unpublished;
}

export async function finishRevokes(app: App): Promise<void> {
  for (const { id, cloud, revokedAt } of _devCfg(app.loadConfig()).devices) if (cloud && revokedAt) await takeOffRelay(app, id);
}

/** What became of a code can be told for a day. */
export async function dropOldCodes(app: App): Promise<void> {
  const isRecent = ({ expiresAt }: PairingCode): boolean => app.now() - Date.parse(expiresAt) < spentKeptMs;
  if (!_devCfg(app.loadConfig()).pending.every(isRecent))
    await changeDevices(app, ({ pending }) => ({ pending: pending.filter(isRecent) }));
}

/** One that was revoked is listed only as long as the relay still knows it. */
const publicDevices = (app: App): PublicDevice[] =>
  _devCfg(app.loadConfig())
    .devices.filter(({ revokedAt, cloud }) => !revokedAt || cloud)
    .map(_devPublic);

export const answerDevices: Answered[] = [
  answer(mintPairCode, { label: z.string().max(60).optional() }, async ({ label }, app) => {
    const code = Array.from({ length: 10 }, () => codeAlphabet[randomInt(codeAlphabet.length)]).join('');
    const row = { hash: _devHash(code), expiresAt: timeOf(app.now() + codeMs), label: label || 'Phone' };
    await dropOldCodes(app);
    await changeDevices(app, ({ pending }) => ({ pending: [...pending, row] }));
    const isOffered = await soon(_devPairOfferCloud(app, row), patience.person);
    return { ok: true, code, expiresAt: row.expiresAt, relay: isOffered ? _transportProxyUrl(app.loadConfig()) : '', ...whereabouts(app) };
  }),
  answer(
    claimPairCode,
    {
      code: z.string().max(100),
      pub: z.string().max(4000).refine(isRsaKey, 'is no public RSA key'),
      platform: z.string().max(60).optional(),
    },
    claim,
    { anyOrigin: true, admits: ({ fromLan }) => fromLan, maxBytes: 10_000 },
  ),
  answer(listDevices, {}, (_, app) => ({ ok: true, devices: publicDevices(app) })),
  answer(deviceStatus, {}, (_, app) => ({ ok: true, devices: publicDevices(app), lastBundle: _devCfg(app.loadConfig()).lastBundle })),
  answer(revokeDevice, { id: z.string() }, async ({ id }, app) => {
    const device = _devCfg(app.loadConfig()).devices.find((known) => known.id === id);
    if (!device) return { ok: false, error: 'That phone is not paired.' };
    await changeDevice(app, id, { revokedAt: device.revokedAt || timeOf(app.now()) });
    const wasOnlyHere = !device.cloud && !isInCloud(app.loadConfig());
    return { ok: true, unpublished: wasOnlyHere || (await soon(takeOffRelay(app, id), patience.person)) };
  }),
];
