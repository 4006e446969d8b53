import { importPKCS8, SignJWT } from 'jose';
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Reason } from '../../shared/website-routes.ts';

/** What is kept of a service account's key file. */
export interface HostingKey {
  type: 'service_account';
  project_id: string;
  client_email: string;
  private_key: string;
  private_key_id: string;
  token_uri: string;
}

export type ReadKey = { ok: true; key: HostingKey } | { ok: false; error: string };

/** `given` is the text of the key file, or what it holds. */
export function parseKey(given: unknown): ReadKey {
  let file: unknown = given;
  if (typeof given === 'string') {
    try {
      file = JSON.parse(given);
    } catch {
      return { ok: false, error: 'That is not a key file. Choose the .json file Google Cloud downloaded.' };
    }
  }
  const read = Object(file) as Record<string, unknown>;
  const text = (field: string): string => (typeof read[field] === 'string' ? read[field].trim() : '');
  if (read['type'] !== 'service_account')
    return { ok: false, error: 'That file is not a service account key (its "type" is not service_account).' };

  const client_email = text('client_email');
  const isWhole =
    text('private_key').startsWith('-----BEGIN PRIVATE KEY-----') && /^[^\s@]+@[a-z0-9.-]+\.gserviceaccount\.com$/i.test(client_email);
  if (!isWhole) return { ok: false, error: 'The key file is missing its private key or service account email.' };
  return {
    ok: true,
    key: {
      type: 'service_account',
      project_id: text('project_id'),
      client_email,
      private_key: read['private_key'] as string,
      private_key_id: text('private_key_id'),
      token_uri: text('token_uri'),
    },
  };
}

/** Why hosting refused; its message is a sentence for the user. */
export class HostingError extends Error {
  readonly status: number;
  readonly reason: Reason | undefined;
  constructor(message: string, status: number = 0, reason?: Reason) {
    super(message);
    this.status = status;
    this.reason = reason;
  }
}

/** By service account. */
const tokens = new Map<string, { token: string; expiresAt: number }>();
const marginS = 60;

export function forgetToken({ client_email }: HostingKey): void {
  tokens.delete(client_email);
}

export async function accessToken({ fetch, loadConfig, now }: Pick<App, 'fetch' | 'loadConfig' | 'now'>, key: HostingKey): Promise<string> {
  const at = Math.floor(now() / 1000);
  const known = tokens.get(key.client_email);
  if (known && known.expiresAt > at + marginS) return known.token;

  const endpoint = process.env['ZOVIRA_FBH_TOKEN'] || key.token_uri || address(loadConfig(), 'googleTokenUrl');
  const response = await fetch('Signing in to your website’s hosting', endpoint, {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({
      grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer',
      assertion: await assertion(key, endpoint, at),
    }).toString(),
  });
  const answer = Object(await response.json().catch(() => ({}))) as {
    access_token?: string;
    expires_in?: number;
    error?: string;
    error_description?: string;
  };
  if (!response.ok || !answer.access_token) {
    const why = answer.error_description || answer.error;
    throw new HostingError(
      `Google did not accept the key${why ? `: ${why}` : ''}. Make a new key and try again.`,
      response.status,
      'bad_key',
    );
  }
  tokens.set(key.client_email, { token: answer.access_token, expiresAt: at + (answer.expires_in ?? 3600) });
  return answer.access_token;
}

async function assertion(key: HostingKey, audience: string, at: number): Promise<string> {
  const secret = await importPKCS8(key.private_key, 'RS256').catch(() => {
    throw new HostingError('The private key in the key file can’t be read. Make a new key and try again.', 0, 'bad_key');
  });
  return new SignJWT({ scope: 'https://www.googleapis.com/auth/firebase.hosting' })
    .setProtectedHeader({ alg: 'RS256', typ: 'JWT', ...(key.private_key_id && { kid: key.private_key_id }) })
    .setIssuer(key.client_email)
    .setAudience(audience)
    .setIssuedAt(at)
    .setExpirationTime(at + 3600)
    .sign(secret);
}
