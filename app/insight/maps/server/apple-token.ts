import { sign } from 'node:crypto';
import type { Config } from '#core/shared/config.ts';

const encoded = (part: object): string => Buffer.from(JSON.stringify(part)).toString('base64url');

/** A signed token as Apple's services take it. `key` is the text of the key file; one that can't be read throws. */
export function appleToken(header: { kid: string } & Record<string, string>, payload: object, key: string): string {
  const said = `${encoded({ alg: 'ES256', ...header })}.${encoded(payload)}`;
  return `${said}.${sign('sha256', Buffer.from(said), { key, dsaEncoding: 'ieee-p1363' }).toString('base64url')}`;
}

const mapTokenSeconds = 1800;

/** The right to draw Apple's maps for half an hour; null until the key, its id and the team are there. */
export function mapKitToken(config: Config, now: number = Date.now()): { token: string; ttl: number } | null {
  const { mapKitKey, mapKitKeyId, weatherKitKey, weatherKitKeyId, weatherKitTeamId } = config;
  const [key = '', kid = '', iss = ''] = (mapKitKey ? [mapKitKey, mapKitKeyId] : [weatherKitKey, weatherKitKeyId])
    .concat(weatherKitTeamId)
    .map((value) => String(value ?? '').trim());
  if (!key || !kid || !iss) return null;
  const iat = Math.floor(now / 1000);
  return { token: appleToken({ kid, typ: 'JWT' }, { iss, iat, exp: iat + mapTokenSeconds }, key), ttl: mapTokenSeconds };
}

/** The token for the weather service, good for an hour; null until all four settings are there. */
export function _weatherKitJWT(config: Config, now: number = Date.now()): string | null {
  const keys = [config.weatherKitKey, config.weatherKitKeyId, config.weatherKitTeamId, config.weatherKitServiceId];
  const [key = '', kid = '', team = '', sub = ''] = keys.map((value) => String(value ?? '').trim());
  if (!key || !kid || !team || !sub) return null;
  const iat = Math.floor(now / 1000);
  return appleToken({ kid, id: `${team}.${sub}` }, { iss: team, iat, exp: iat + 3600, sub }, key);
}
