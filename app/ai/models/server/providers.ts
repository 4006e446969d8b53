import { setTimeout } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { causeOf, reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { partsOf } from '../shared/parts-of.ts';
import { _aiEgressBlocked, _aiFallbackChain, _aiMode, _aiRoute, localModel, localWindow, runsHere } from '../shared/routing.ts';
import { _aiLightModelFor, chosenProvider, defaultModel, heavyBudget, isManaged, isOllama, isOwnServer, keyOf } from '../shared/vendors.ts';
import type { Destination, Failed, Outcome, Providers, Wanted } from './door.ts';
import { charsPerToken, makeCeilings } from './ceilings.ts';
import { endpointOf, envelope, jsonIn, ollamaIsDown, type Endpoint } from './endpoints.ts';
import { noteLacking } from './managed.ts';
import { asCompletion, ollamaBody, ollamaList, type OllamaAnswer } from './ollama.ts';
import { _aiRetryErr, _aiWorkspaceHint, _fetchAiWithRetry, meantBy, shareThatFits, type Answered, type Patience } from './retry.ts';

/** The characters that a family of models reads well within its window. */
const windows: [family: RegExp, chars: number][] = [
  [/^claude-/, 450_000],
  [/^gemini-/, 600_000],
  [/^(gpt-4o|gpt-4\.1|gpt-5|o\d)/, 300_000],
];

const refusal = (error: string): Failed => ({ ok: false, status: 0, error, refused: true });

/** Why nothing may be sent to this destination, if there is a reason. */
function objection(config: Config, { provider, apiKey, managed }: Destination): string | undefined {
  if (!provider) return _aiEgressBlocked(config, provider) ?? 'No provider configured';
  const own = config.aiCustomUrl?.trim();
  if (provider === 'custom' && !own) return 'Your AI server has no address yet. Enter it in Settings → Integrations → AI.';
  if (provider === 'custom' && !/^https?:/i.test(URL.parse(own ?? '')?.protocol ?? ''))
    return `The address of your AI server, ${own}, must begin with http:// or https://. Complete it in Settings → Integrations → AI.`;
  const blocked = _aiEgressBlocked(config, managed ? '' : provider);
  return blocked ?? (apiKey || managed || isOwnServer(provider) ? undefined : 'No API key configured');
}

/** The managed service wraps the provider's answer in one of its own; its own refusal is thrown. */
function unwrapped({ status, headers, text }: Answered): Answered {
  const wrapped = jsonIn<{ status?: number; data?: object; error?: string }>(text);
  if (wrapped?.error) throw new ProxyRefusal(status >= 300 ? status : 502, wrapped.error);
  // What stands before a service that is down speaks for itself, and may be asked again.
  return wrapped && status < 300
    ? { status: wrapped.status ?? 200, headers, text: JSON.stringify(wrapped.data ?? {}) }
    : { status, headers, text };
}
class ProxyRefusal extends Error {
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Many texts are cut to fit, some of them within an emoji, and vendors refuse a request that holds half of one. */
const wellFormed = (_key: string, value: unknown): unknown => (typeof value === 'string' ? value.toWellFormed() : value);

export function makeProviders(app: App, sleep: Patience['sleep'] = (ms) => setTimeout(ms, undefined, { ref: false })): Providers {
  const patience = { log: (line: string) => app.log(line), sleep, now: () => app.now() };
  const ceilings = makeCeilings(patience);

  function _aiBudgetForModel(provider: string, model: string): number {
    const window = provider === 'custom' ? undefined : windows.find(([family]) => family.test(model))?.[1];
    return Math.min(window ?? heavyBudget(app.loadConfig()), ceilings._aiTpmChars(provider, model));
  }

  function destination({ task, tier, chars = 0, ...given }: Wanted, stored: Config = app.loadConfig()): Destination {
    const asked = given.provider?.trim().toLowerCase() || chosenProvider(stored);
    const config =
      asked === chosenProvider(stored)
        ? stored
        : { ...stored, aiProvider: asked, aiModel: '', aiModelLight: '', aiApiKey: keyOf(stored, asked) };
    const route = _aiRoute(config, task, chars);
    const apiKey = (route.provider === asked && given.apiKey) || keyOf(config, route.provider);
    if (route.local) {
      const named = route.provider === asked && given.model;
      const light = tier === 'light' && isOllama(route.provider) && localModel(config, true);
      return { ...route, model: named || light || route.model || defaultModel(route.provider), apiKey, managed: false };
    }
    const managed = asked !== 'custom' && !given.apiKey && isManaged(stored);
    const provider = managed ? 'openai' : asked;
    // The managed service has OpenAI's models alone, and a server of the user's own has the one they named.
    const chosen = provider === asked ? { model: route.model, light: given.lightModel || config.aiModelLight, named: given.model } : {};
    const light = tier === 'light' && provider !== 'custom' && _aiLightModelFor(provider, chosen.light);
    const model = chosen.named || light || chosen.model || defaultModel(provider);
    return { ...route, provider, model, apiKey: managed ? '' : apiKey, managed, budget: _aiBudgetForModel(provider, model) };
  }

  function fallbacks(failed: Destination, tier?: 'light'): Destination[] {
    const config = app.loadConfig();
    if (failed.local) {
      // In the hybrid mode, what runs here runs here to be free: while Ollama is down, the cloud does the work.
      if (_aiMode(config) !== 'auto') return [];
      const cloud = destination({ tier }, { ...config, aiMode: 'cloud' });
      const why = 'The model on this computer did not answer, so the cloud was asked.';
      return cloud.local || objection(config, cloud) ? [] : [{ ...cloud, why }, ...fallbacks(cloud, tier)];
    }
    return _aiFallbackChain(config, failed.managed ? '' : failed.provider).map((provider) => {
      const model = tier === 'light' ? _aiLightModelFor(provider) : defaultModel(provider);
      const why = `The call to ${failed.managed ? 'the zovira AI service' : failed.provider} failed, so another provider was tried.`;
      return {
        ...failed,
        provider,
        model,
        why,
        apiKey: keyOf(config, provider),
        managed: false,
        budget: _aiBudgetForModel(provider, model),
      };
    });
  }

  async function send<Data>(to: Destination, body: object, api?: 'responses'): Promise<Outcome<Data>> {
    const config = app.loadConfig();
    const local = runsHere(config, to.provider);
    // Locked, the keys read as empty, and an install with its own would pass for a managed one.
    if (app.config.isLocked() && !local) return refusal('zovira is locked. Unlock it to use AI.');
    const endpoint: Endpoint | undefined = to.managed
      ? { label: 'zovira AI', url: address(config, 'aiProxyUrl'), headers: {} }
      : endpointOf(config, to, api);
    const reason = objection(config, to);
    if (reason || !endpoint) return refusal(reason ?? `Unknown provider: ${to.provider}`);

    const { label, url, headers } = endpoint;
    const sent = JSON.stringify(to.managed ? envelope(config, `openai-${api ?? 'chat'}`, { body }) : body, wellFormed);
    const seconds = Number(config.aiTimeoutSeconds) > 0 ? Number(config.aiTimeoutSeconds) : local ? 290 : 180;
    async function ask(): Promise<Answered> {
      const response = await app.fetch(to.managed ? 'aiproxy' : '', url, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...headers },
        body: sent,
        // A redirect would carry the data to a host that nobody chose.
        redirect: 'error',
        signal: AbortSignal.timeout(seconds * 1000),
      });
      const answered = { status: response.status, headers: response.headers, text: await response.text() };
      if (!to.managed) return answered;
      if (answered.status >= 300) await noteLacking(app, jsonIn(answered.text));
      return unwrapped(answered);
    }

    try {
      ceilings.spend(to.provider, to.model, sent.length);
      const last = await _fetchAiWithRetry(ask, label, patience);
      const { status, text, limitTokens, tooLarge } = last;
      ceilings._aiTpmNote(to.provider, to.model, limitTokens);
      if (status >= 300)
        return {
          ok: false,
          status: meantBy(last),
          error: _aiWorkspaceHint(_aiRetryErr(label, last)),
          ...(tooLarge && { tooLarge: shareThatFits(tooLarge) }),
        };
      const data = jsonIn<Data>(text);
      return data ? { ok: true, status, data } : { ok: false, status, error: `${label}: bad JSON` };
    } catch (error) {
      if (error instanceof ProxyRefusal) return { ok: false, status: error.status, error: error.message };
      if ((error as Error).name === 'TimeoutError')
        return { ok: false, status: 0, error: `${label}: no answer after ${seconds} s. Try again in a moment.` };
      if (causeOf(error).includes('redirect'))
        return {
          ok: false,
          status: 0,
          error: `${label}: ${new URL(url).origin} leads to another address. Enter that one, often the same with https://.`,
        };
      const isDown = isOllama(to.provider) && causeOf(error).includes('ECONNREFUSED');
      return { ok: false, status: 0, error: isDown ? ollamaIsDown(address(config, 'ollamaUrl')) : `${label}: ${reasonOf(error)}` };
    }
  }

  return {
    destination: (wanted) => destination(wanted),
    fallbacks,
    send,
    async ollamaChatWithTools(to, chat) {
      const outcome = await send<OllamaAnswer>(to, ollamaBody(to.model, localWindow(app.loadConfig()), chat));
      return outcome.ok ? { ...outcome, data: asCompletion(outcome.data) } : { ...outcome, status: 502 };
    },
    ollamaList: (baseUrl) => ollamaList(app, baseUrl),
    _aiBudgetForModel,
    _aiTpmGate: ceilings._aiTpmGate,
    async *inPasses(text, wanted) {
      const parts = partsOf(text);
      for (const part of parts) {
        const { provider, model } = destination({ ...wanted, chars: part.length });
        if (parts.length > 1) await ceilings._aiTpmGate(provider, model, Math.ceil(part.length / charsPerToken), wanted.task);
        yield part;
      }
    },
  };
}
