import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { App } from '../app.ts';
import { isPackaged } from '../version.ts';
import { sameSecret } from './secret.ts';

const tokenLifeMs = 10 * 60_000;

/**
 * Lets in windows of an ordinary browser, which can't send the launch key: a one-time address proves that the person
 * at this computer opened it, and leaves a cookie that only the app's own page sends.
 */
export interface BrowserDoor {
  mintOpenAddress(): string;
  /** The cookie to set for a live token, which is then spent. */
  spend(token: string): string | undefined;
  admits(req: IncomingMessage): boolean;
  /**
   * Shows an address in the log, unless one that was shown is still good. Not under the desktop shell: its windows bring
   * the key, and its log is a file.
   */
  invite(): void;
}

export function makeBrowserDoor(app: App, key: string): BrowserDoor {
  const tokens = new Map<string, number>();
  // Follows from the launch key, so that a window outlives a restart of the server with the same key.
  const proof = createHmac('sha256', key).update('browser window').digest('base64url');
  // Cookies are sent to every port of a host.
  const cookieName = (): string => `zv_${app.port}`;
  let shown = '';

  const isLive = (token: string): boolean => app.now() - (tokens.get(token) ?? -Infinity) < tokenLifeMs;
  const mint = (): string => {
    for (const token of tokens.keys()) if (!isLive(token)) tokens.delete(token);
    const token = randomBytes(24).toString('base64url');
    tokens.set(token, app.now());
    return token;
  };
  const addressOf = (token: string): string => `http://127.0.0.1:${app.port}/open/${token}`;
  return {
    mintOpenAddress: () => addressOf(mint()),
    spend(token) {
      const live = isLive(token);
      tokens.delete(token);
      return live ? `${cookieName()}=${proof}; Path=/; HttpOnly; SameSite=Strict; Max-Age=31536000` : undefined;
    },
    admits({ headers }) {
      if (!headers.cookie) return false;
      const start = `${cookieName()}=`;
      return headers.cookie.split('; ').some((cookie) => cookie.startsWith(start) && sameSecret(cookie.slice(start.length), proof));
    },
    invite() {
      if (isPackaged || isLive(shown)) return;
      shown = mint();
      app.log(`[server] open ${addressOf(shown)}`);
    },
  };
}
