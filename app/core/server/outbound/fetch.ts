import type { App } from '../app.ts';
import { ledger, type Outbound } from '../outbound.ts';
import { reasonOf } from '../trouble.ts';
import { _zvUA } from '../version.ts';
import { isLoopback } from './address.ts';
import { refuseProxyPage } from './away.ts';
import { makeDetouredFetch } from './detour.ts';
import { makeOutsideFetch } from './outside.ts';
import { _egressPurpose } from './purpose.ts';
import { withoutQuotedKeys } from './quoted-keys.ts';
import { refuseSignInPage } from './sign-in-page.ts';

/** The one way out. What stays on this computer, such as a local model, is neither named nor noted. */
export function makeOutbound(app: App, mayReach?: (address: string) => boolean): Outbound {
  const outsideFetch = makeOutsideFetch(mayReach);
  const detouredFetch = makeDetouredFetch(app);
  const answered = (response: Response, url: URL, init: RequestInit): Promise<Response> =>
    refuseSignInPage(refuseProxyPage(response, url, app), init);
  const ownFetch: typeof detouredFetch = async (url, init) => answered(await detouredFetch(url, init), url, init);
  const privateHost = makePrivateHost(app);

  return async (purpose, address, { outside, ...init } = {}) => {
    const url = new URL(address);
    if (isLoopback(url.hostname)) return outside ? outsideFetch(url, init) : answered(await fetch(url, init), url, init);

    const headers = new Headers(init.headers);
    if (!headers.has('user-agent')) headers.set('user-agent', _zvUA());
    const method = init.method?.toUpperCase() ?? 'GET';
    const bytes = sizeOf(init.body);
    const since = performance.now();
    const note = (result: { status: number; path?: string; error?: string }): void =>
      app.use(ledger)._egressNote({
        at: new Date(app.now()).toISOString(),
        host: url.hostname,
        method,
        bytes,
        ...result,
        ms: Math.round(performance.now() - since),
        ..._egressPurpose({ url, method, bytes, purpose, privateHost: privateHost() }),
      });
    try {
      const response = await (outside ? outsideFetch : ownFetch)(url, { ...init, headers });
      note({ status: response.status, path: withoutKeys(url.pathname).slice(0, 60) });
      return withoutQuotedKeys(response, url, headers, init.body);
    } catch (error) {
      note({ status: 0, error: reasonOf(error).slice(0, 120) });
      throw error;
    }
  };
}

function makePrivateHost(app: App): () => string {
  let host = '';
  let version: number | undefined;
  return () => {
    if (version !== app.config.version()) {
      host = URL.parse(app.loadConfig().aiCustomUrl ?? '')?.hostname ?? '';
      version = app.config.version();
    }
    return host;
  };
}

/** Some addresses are secret in themselves: a calendar's private feed, a chat's web hook. */
function withoutKeys(path: string): string {
  return path.replace(/\w{16,}/g, (text) => (/\d/.test(text) && /[a-z]/i.test(text) ? '…' : text));
}

function sizeOf(body: RequestInit['body']): number {
  if (!body) return 0;
  if (typeof body === 'string' || body instanceof URLSearchParams) return Buffer.byteLength(String(body));
  if (body instanceof Blob) return body.size;
  if (body instanceof FormData) return [...body.values()].reduce((sum, value) => sum + sizeOf(value), 0);
  return 'byteLength' in body ? Number(body.byteLength) : 0;
}
