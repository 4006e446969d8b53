import { rootCertificates } from 'node:tls';
import type { Dispatcher } from 'undici';
import type { App } from '#core/server/app.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import type { Posted, WorkNetwork } from './door.ts';
import { _signInWhy } from './sign-in-why.ts';

const patienceMs = 15_000;
const failure = (message: string, code: string): Error => Object.assign(new Error(message), { code });

/** Reads what `scutil --proxy` prints. */
function proxyIn(printed: string): { url: string; pac: string } {
  const settings = new Map([...printed.matchAll(/^\s*(\w+) *: *(.*?)\s*$/gm)].map(([, key, value]) => [key, value]));
  const proxy = (kind: string, port: string): string => {
    const host = settings.get(`${kind}Enable`) === '1' && settings.get(`${kind}Proxy`);
    return host ? `http://${host}:${settings.get(`${kind}Port`) || port}` : '';
  };
  const pac = settings.get('ProxyAutoConfigEnable') === '1' && settings.get('ProxyAutoConfigURLString');
  return { url: proxy('HTTPS', '443') || proxy('HTTP', '80'), pac: pac || '' };
}

async function dispatcherOf(proxy: string, ca: readonly string[]): Promise<Dispatcher> {
  const { Agent, ProxyAgent } = await import('undici');
  // A list that is given replaces the default one, so the public roots come along.
  const trust = ca.length ? { ca: [...rootCertificates, ...ca] } : {};
  return proxy ? new ProxyAgent({ uri: proxy, requestTls: trust }) : new Agent({ connect: trust });
}

/** Posts JSON with a trust list of its own, through a proxy where one is given. Fails with an error that has a `code`. */
export async function _httpsPostJson(
  targetUrl: string,
  body: string,
  headers: Record<string, string> = {},
  timeoutMs: number = patienceMs,
  ca: readonly string[] = [],
  proxy: string = '',
): Promise<Posted> {
  if (!URL.canParse(targetUrl)) throw failure('bad target URL', 'ERR_INVALID_URL');
  const { request } = await import('undici');
  const dispatcher = await dispatcherOf(proxy, ca);
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const answer = await request(targetUrl, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body,
      dispatcher,
      signal,
    });
    return { status: answer.statusCode, body: await answer.body.text() };
  } catch (error) {
    if (signal.aborted) throw failure(`no response after ${Math.round(timeoutMs / 1000)}s`, 'ETIMEDOUT');
    throw (error as Error).message.startsWith('Proxy response') ? failure('proxy refused', 'EPROXYREFUSED') : error;
  } finally {
    await dispatcher.destroy();
  }
}

/** A firewall answers in a blocked service's place, with a page of its own. */
function ofService(posted: Posted): Posted {
  if (/^\s*\{/.test(posted.body)) return posted;
  throw failure(`${posted.status < 500 ? 'proxy refused, ' : ''}HTTP ${posted.status}`, '');
}

/** One more sentence, with a space before it, on what to do about a failure. */
export function _signInHint(reason: string, host?: string): string {
  const tail = host ? ` or ask IT to allow ${host}` : '';
  if (/CERT|SELF_SIGNED|UNABLE_TO_VERIFY|DEPTH_ZERO|ERR_TLS/i.test(reason))
    return ` This usually means a work laptop is inspecting secure traffic — try a personal network${tail}.`;
  if (/ENOTFOUND|EAI_AGAIN/i.test(reason))
    return ' This machine could not look the address up at all — check the connection, or a VPN that redirects DNS.';
  if (/ETIMEDOUT|ECONNREFUSED|ECONNRESET|EPROXYREFUSED|EHOSTUNREACH|ENETUNREACH|no response|proxy refused/i.test(reason))
    return ` Usually a firewall, VPN or corporate proxy — try a personal network (a phone hotspot works)${tail}.`;
  return '';
}

export function makeWorkNetwork(app: App): WorkNetwork {
  let proxy: ReturnType<WorkNetwork['_sysProxy']> | undefined;
  let roots: Promise<string[]> | undefined;
  let detour: Promise<Dispatcher | undefined> | undefined;

  async function printed(program: string, args: string[], limitMs: number): Promise<string> {
    const programs = app.use(systemPrograms);
    const ran = programs.platform === 'darwin' ? await programs.run(program, args, { patienceMs: limitMs }) : undefined;
    return ran?.ok ? ran.stdout : '';
  }
  const _sysProxy: WorkNetwork['_sysProxy'] = () => (proxy ??= printed('scutil', ['--proxy'], 4000).then(proxyIn));
  // Not the login keychain: what the user added there is no decision of the administrator's.
  const _systemCaPems = (): Promise<string[]> =>
    (roots ??= printed('security', ['find-certificate', '-a', '-p', '/Library/Keychains/System.keychain'], 6000).then(
      (all) => all.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g)?.slice(0, 400) ?? [],
    ));

  const findDetour = async (): Promise<Dispatcher | undefined> => {
    const [{ url }, ca] = await Promise.all([_sysProxy(), _systemCaPems()]);
    return url || ca.length ? dispatcherOf(url, ca) : undefined;
  };

  return {
    _sysProxy,
    _systemCaPems,
    detour: () => (detour ??= findDetour()),
    async post(purpose, addresses, sent) {
      const body = JSON.stringify(sent);
      const failures: unknown[] = [];
      const usually = async (url: string): Promise<Posted> => {
        const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body, signal: AbortSignal.timeout(patienceMs) };
        const answer = await app.fetch(purpose, url, init);
        return { status: answer.status, body: await answer.text() };
      };
      const asTheSystem = async (url: string): Promise<Posted | undefined> => {
        const [{ url: through }, ca] = await Promise.all([_sysProxy(), _systemCaPems()]);
        return through || ca.length ? _httpsPostJson(url, body, {}, patienceMs, ca, through) : undefined;
      };
      for (const way of [usually, asTheSystem])
        for (const url of addresses) {
          const posted = await way(url)
            .then((answer) => answer && ofService(answer))
            .catch((error: unknown) => void failures.push(error));
          if (posted) return { ok: true, ...posted };
        }
      const reason = _signInWhy(failures[0]);
      return {
        ok: false,
        error: `The service could not be reached (${reason}).${_signInHint(reason, URL.parse(addresses[0] ?? '')?.hostname)}`,
      };
    },
  };
}
