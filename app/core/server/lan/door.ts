import type { LanToken } from '#core/shared/lan.ts';
import type { App } from '../app.ts';
import type { Guard } from '../http/guard.ts';
import { sameSecret, tokenHash } from '../http/secret.ts';
import { parseAddress } from '../outbound/address.ts';
import { refuse, type Asked } from '../reply.ts';

export const LAN_REFUSED = 'not for the LAN door';

const shortestToken = 20;
/** A token's last use is written no more often than this. */
const seenGapMs = 5 * 60_000;

const openPaths = new Set(['/m', '/m-sw.js', '/favicon.ico', '/api/device/pair/claim', '/api/device/bundle', '/api/mobile/action']);

/** Whether the door may open this path at all, whatever token is shown. */
function lanAllowed(pathname: string, method = 'GET'): boolean {
  if (method.toUpperCase() === 'OPTIONS') return /^\/api\/(device|m|mobile)\//.test(pathname);
  return openPaths.has(pathname) || pathname.startsWith('/api/m/');
}

export function _lanIsPrivateHost(host: string): boolean {
  return (
    host.toLowerCase() === 'localhost' || ['loopback', 'private', 'linkLocal', 'uniqueLocal'].includes(parseAddress(host)?.range() ?? '')
  );
}

/** The header, or the address's parameter: a phone's first visit follows a scanned link and can't set a header. */
export function _lanTokenFromReq({ req, url }: Pick<Asked, 'req' | 'url'>): string {
  const header = String(req.headers['x-zv-lan'] ?? '').trim();
  return header || (url.searchParams.get('lan') ?? '').trim();
}

/** The door for a paired phone on the same network: a few paths, each with a token of its own. */
export interface LanDoor {
  guard: Guard;
  _lanTokenOk(asked: Asked): boolean;
  _devTokenOk(asked: Asked): boolean;
  /** Writes the tokens' last uses into the configuration. */
  _lanFlushSeen(): Promise<void>;
  enabled(): boolean;
}

export function makeLanDoor(app: App): LanDoor {
  const seen = new Map<string, number>();
  let known = { version: -1, enabled: false, tokens: [] as LanToken[], devices: [] as string[] };

  /** Read again only after a save: this stands before every request from the network. */
  function _lanCfg(): typeof known {
    const version = app.config.version();
    if (known.version === version) return known;
    const { lanSync, devices } = app.config.load();
    const active = (devices?.devices ?? []).filter((device) => !device.revokedAt);
    known = {
      version,
      enabled: lanSync?.enabled === true,
      tokens: lanSync?.tokens ?? [],
      devices: active.map((device) => device.tokenHash),
    };
    return known;
  }

  function _lanTokenOk(asked: Asked): boolean {
    const { enabled, tokens } = _lanCfg();
    const token = _lanTokenFromReq(asked);
    if (!enabled || !tokens.length || token.length < shortestToken) return false;
    const hash = tokenHash(token);
    const now = app.now();
    if (!tokens.some((known) => sameSecret(hash, known.hash) && Date.parse(known.expiresAt) > now)) return false;
    seen.set(hash, now);
    return true;
  }

  function _devTokenOk({ req }: Asked): boolean {
    const { enabled, devices } = _lanCfg();
    const token = /^Bearer (\S+)$/i.exec(req.headers.authorization ?? '')?.[1] ?? '';
    if (!enabled || !devices.length || token.length < shortestToken) return false;
    const hash = tokenHash(token);
    return devices.some((known) => sameSecret(hash, known));
  }

  return {
    _lanTokenOk,
    _devTokenOk,
    enabled: () => _lanCfg().enabled,
    guard(asked, entry) {
      const { method, socket } = asked.req;
      // A phone whose connection outlives the switch hears why it gets no answer.
      if (!_lanCfg().enabled) return refuse(403, 'LAN sync is off on the computer.');
      const isOpen = _lanIsPrivateHost(socket.remoteAddress ?? '') && lanAllowed(asked.url.pathname, method);
      if (!isOpen) return refuse(403, LAN_REFUSED);
      // A browser sends no token with its preflight.
      if (method === 'OPTIONS' && entry?.anyOrigin) return undefined;
      if (_lanTokenOk(asked) || _devTokenOk(asked) || entry?.admits?.(asked, app)) return undefined;
      return refuse(403, 'This phone is not paired — scan a fresh code on the computer.');
    },
    async _lanFlushSeen() {
      const uses = new Map(seen);
      seen.clear();
      const isDue = ({ hash, lastSeenAt }: LanToken): boolean => (uses.get(hash) ?? 0) - (Date.parse(lastSeenAt ?? '') || 0) >= seenGapMs;
      if (!uses.size || !_lanCfg().tokens.some(isDue)) return;
      await app.saveConfig(({ lanSync }) => ({
        lanSync: {
          ...lanSync,
          tokens: (lanSync?.tokens ?? []).map((token) =>
            isDue(token) ? { ...token, lastSeenAt: new Date(uses.get(token.hash)!).toISOString() } : token,
          ),
        },
      }));
    },
  };
}
