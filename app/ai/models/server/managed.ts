import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import { cleanSiteUrl, measuredIn, notTested, psiReason, type LighthouseResult } from '#insight/research/shared/site-audit.ts';
import { _aiEgressBlocked } from '../shared/routing.ts';
import { isManaged } from '../shared/vendors.ts';
import type { ManagedAi, Outcome } from './door.ts';
import { envelope, jsonIn } from './endpoints.ts';

interface Wrapped<Data> {
  ok?: boolean;
  error?: string;
  status?: number;
  data?: Data;
  keyProblem?: boolean;
  noAi?: boolean;
}

/** Remembers that the service has no AI to offer: the screens then offer to set one up. */
export async function noteLacking(app: App, said: { noAi?: boolean } | undefined): Promise<void> {
  if (said?.noAi)
    await app.saveConfig({ aiLacking: { url: address(app.loadConfig(), 'aiProxyUrl'), at: new Date(app.now()).toISOString() } });
}

export function makeManagedAi(app: App): ManagedAi {
  async function post<Data>(purpose: string, url: string, sent: object): Promise<{ status: number; said: Wrapped<Data> }> {
    const response = await app.fetch(purpose, url, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(sent),
      redirect: 'error',
      signal: AbortSignal.timeout(120_000),
    });
    return { status: response.status, said: jsonIn(await response.text()) ?? {} };
  }

  async function ask<Data>(op: string, fields: object): Promise<Outcome<Data> & { keyProblem?: boolean }> {
    const config = app.loadConfig();
    const url = address(config, 'aiProxyUrl');
    const reason = url ? _aiEgressBlocked(config, '') : noAddress('aiProxyUrl');
    if (reason) return { ok: false, status: 0, error: reason, refused: true };
    try {
      const { status, said } = await post<Data>('aiproxy', url, envelope(config, op, fields));
      await noteLacking(app, said);
      if (status >= 300) return { ok: false, status, error: said.error || `The zovira AI service answered ${status}.` };
      if (said.ok === false) return { ok: false, status, error: said.error || 'The AI proxy refused the request.' };
      return { ok: true, status: said.status ?? 200, data: said.data as Data, ...(said.keyProblem && { keyProblem: true }) };
    } catch (error) {
      return { ok: false, status: 0, error: `zovira AI: ${reasonOf(error)}` };
    }
  }

  return {
    ask,
    async _managedPsiAudit(siteUrl, strategy = 'mobile') {
      if (!isManaged(app.loadConfig())) return { ok: false, error: 'not managed' };
      const cleaned = cleanSiteUrl(siteUrl);
      if (!cleaned.ok) return { ...cleaned, strategy };
      const { url } = cleaned;
      type PageSpeed = { lighthouseResult?: LighthouseResult; error?: { message?: string } };
      const outcome = await ask<PageSpeed | undefined>('pagespeed', { url, strategy, category: 'performance' });
      if (!outcome.ok) return { ok: false, error: outcome.error, url, strategy };
      const result = outcome.status === 200 && outcome.data?.lighthouseResult;
      const trouble = result ? notTested(result, url) : psiReason(outcome.status, outcome.data, url);
      if (!result || trouble) return { ok: false, error: trouble, url, strategy };
      const reached = result.finalUrl || result.finalDisplayedUrl || url;
      return { ok: true, url: reached, strategy, backend: 'proxy', ranAt: new Date(app.now()).toISOString(), ...measuredIn(result) };
    },
    async _ownerSetViaProxy(proxyUrl, { headers }, payload, path, value, merge = false) {
      const sent = { op: 'ownerSet', ownerSecret: headers['x-owner-secret'] || payload.secret || '', path, value, merge };
      try {
        const { status, said } = await post('Saving a change of the owner console', proxyUrl, sent);
        return status < 300 && said.ok ? { ok: true } : { ok: false, status, error: said.error || `write failed (${status})` };
      } catch (error) {
        return { ok: false, status: 502, error: reasonOf(error) };
      }
    },
  };
}
