import type { Config } from '#core/shared/config.ts';
import type { Device, Devices, LanToken } from '#core/shared/lan.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A code that was shown on the screen; only its hash is kept. */
export interface PairingCode {
  hash: string;
  expiresAt: string;
  usedAt?: string;
  label: string;
}

export interface LastBundle {
  at: string;
  accounts: number;
  bytes: number;
}

declare module '#core/shared/lan.ts' {
  interface Device {
    label?: string;
    platform?: string;
    /** The phone's public key, and enough of its hash to tell two apart. */
    pub?: string;
    fingerprint?: string;
    createdAt?: string;
    lastSeenAt?: string;
    /** The relay knows its token, so it works away from this network too. */
    cloud?: boolean;
  }
  interface Devices {
    pending?: PairingCode[];
    lastBundle?: LastBundle | null;
  }
}

export function _devCfg({ devices }: Config): Required<Devices> {
  const listed = <Row>(rows: Row[] | undefined): Row[] => (Array.isArray(rows) ? rows.filter(Boolean) : []);
  const lastBundle = typeof devices?.lastBundle === 'object' ? devices.lastBundle : null;
  return { pending: listed(devices?.pending), devices: listed(devices?.devices), lastBundle };
}

/** A phone as screens see it: without its token's hash and its key. */
export interface PublicDevice extends Required<Omit<Device, 'tokenHash' | 'pub'>> {
  active: boolean;
}

export function _devPublic(device: Device): PublicDevice {
  const { id, label, platform = '', fingerprint = '', createdAt = '', lastSeenAt = '', revokedAt = '', cloud } = device;
  return {
    id,
    label: label || 'Phone',
    platform,
    fingerprint,
    createdAt,
    lastSeenAt,
    revokedAt,
    active: !revokedAt,
    cloud: cloud === true,
  };
}

/** Where a phone on the same network finds this computer. */
export interface Whereabouts {
  port: number;
  addresses: { address: string }[];
}

export const mintPairCode: Route<{ label?: string }, { ok: true; code: string; expiresAt: string; relay: string } & Whereabouts> = route(
  'POST',
  '/api/device/pair/mint',
);
export interface Claim {
  code: string;
  pub: string;
  platform?: string;
}
/** Answers the phone's token, this once; `desktopPub` is the key that it seals its intents for. */
export const claimPairCode: Route<Claim, { ok: true; token: string; device: PublicDevice; desktopPub: string }> = route(
  'POST',
  '/api/device/pair/claim',
);
export const listDevices: Route<object, { ok: true; devices: PublicDevice[] }> = route('GET', '/api/device/list');
export const deviceStatus: Route<object, { ok: true; devices: PublicDevice[]; lastBundle: LastBundle | null }> = route(
  'GET',
  '/api/device/status',
);
export const revokeDevice: Route<{ id: string }, { ok: true; unpublished: boolean }> = route('POST', '/api/device/revoke');

/** The accounts of a bundle: those named, else those with an open deal, else the `n` touched last. */
export interface AccountChoice {
  ids?: string[];
  myDeals?: boolean;
  n?: number;
}
export const phoneBundle: Route<AccountChoice, { ok: true; bundle: object }> = route('GET', '/api/device/bundle');
export const bundleFile: Route<AccountChoice, never> = route('GET', '/api/device/bundle.html');
export const pushBundle: Route<AccountChoice, { ok: true } & LastBundle> = route('POST', '/api/device/push');

export interface ListedToken extends Omit<LanToken, 'hash'> {
  expired: boolean;
}
export const lanState: Route<object, { ok: true; enabled: boolean; tokens: ListedToken[] }> = route('GET', '/api/lan/state');
export const enableLan: Route<{ enabled: boolean }, { ok: true }> = route('POST', '/api/lan/enable');
export interface MintedToken extends Whereabouts {
  ok: true;
  id: string;
  token: string;
  expiresAt: string;
  /** Why this computer doesn't reach itself at its address: then no phone does. */
  blocked?: string;
}
export const mintLanToken: Route<{ label?: string; days?: number }, MintedToken> = route('POST', '/api/lan/mint');
export const revokeLanToken: Route<{ id: string }, { ok: true }> = route('POST', '/api/lan/revoke');

/** Of a sealed bundle, in bytes. */
export const largestBundle: number = 3 * 1024 * 1024;
