import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { managedAi } from '#ai/models/server/door.ts';
import { _aiMode, runsHere } from '#ai/models/shared/routing.ts';
import { chosenProvider, isManaged, isOllama, keyOf, lacksAi } from '#ai/models/shared/vendors.ts';

/** Where embedding runs: where the user's AI does. */
export interface MemRoute {
  /** `custom` is a server of the user's own that speaks as OpenAI does. */
  provider: 'proxy' | 'ollama' | 'openai' | 'custom';
  model: string;
  /** What a fallback embeds with. */
  cloudModel: string;
  local: boolean;
  baseUrl: string;
  apiKey: string;
  noFallback?: boolean;
  mayFallback?: boolean;
  why: string;
}

/** People paste the host, the versioned base or the whole path of the chat. */
function customBase({ aiCustomUrl = '' }: Config): string {
  const base = aiCustomUrl.trim().replace(/(\/chat\/completions)?\/*$/, '');
  return /\/v\d\w*(\/|$)/.test(base) ? base : `${base}/v1`;
}

export function memRoute(config: Config): MemRoute {
  const [mode, provider] = [_aiMode(config), chosenProvider(config)];
  const label = { local: 'Local', cloud: 'Cloud', auto: 'Auto' }[mode];
  const [localModel, cloudModel] = [
    config.memLocalModel?.trim() || 'nomic-embed-text',
    config.memCloudModel?.trim() || 'text-embedding-3-small',
  ];
  const cloud = { model: cloudModel, cloudModel, local: false, baseUrl: address(config, 'openaiUrl'), apiKey: keyOf(config, 'openai') };
  const isHere = runsHere(config, provider);
  if (provider === 'custom' && (isHere || mode !== 'local')) {
    const own = {
      model: config.memLocalModel?.trim() || cloudModel,
      local: isHere,
      baseUrl: customBase(config),
      apiKey: keyOf(config, provider),
    };
    return { ...cloud, ...own, provider, noFallback: mode === 'local', why: `${label}: embedding on your own AI server.` };
  }
  if (mode === 'local' || isOllama(provider) || (mode === 'auto' && config.aiModelLocal)) {
    const why = `${label}: embedding on this computer with Ollama. ${mode === 'local' ? 'Nothing is sent to the cloud.' : 'When that fails, OpenAI stands in.'}`;
    return {
      ...cloud,
      provider: 'ollama',
      model: localModel,
      local: true,
      baseUrl: address(config, 'ollamaUrl'),
      noFallback: mode === 'local',
      mayFallback: mode !== 'local',
      why,
    };
  }
  if (isManaged(config)) return _memProxyRoute(config, cloud, label);
  const why = cloud.apiKey
    ? 'embedding at OpenAI, with your key.'
    : 'embedding needs an OpenAI key of yours, or Ollama (Settings → Integrations → AI).';
  return { ...cloud, provider: 'openai', why: `${label}: ${why}` };
}

/** For those who have no key of their own: the app's cloud embeds. */
function _memProxyRoute(config: Config, cloud: Omit<MemRoute, 'provider' | 'why'>, label: string): MemRoute {
  const why = lacksAi(config)
    ? 'The zovira cloud offers no AI here. Add a key of your own or choose Ollama under Settings → Integrations → AI.'
    : `${label}: embedding through the zovira AI proxy. No API key is needed on this machine, and no model has to be installed.`;
  return { ...cloud, provider: 'proxy', why };
}

type Vector = number[];
interface Listed {
  data?: { embedding: Vector }[];
  error?: { message?: string };
}

const patienceMs = 120_000;

function post(app: App, url: string, body: object, apiKey = ''): Promise<Response> {
  const headers = { 'content-type': 'application/json', ...(apiKey && { authorization: `Bearer ${apiKey}` }) };
  const sent = { method: 'POST', headers, body: JSON.stringify(body), signal: AbortSignal.timeout(patienceMs) };
  return app.fetch('Making your history findable by its meaning', url, sent);
}
const jsonOf = <Body>(answer: Response): Promise<Partial<Body>> => answer.json().then(Object, () => ({}));
const bare = (url: string): string => url.replace(/\/+$/, '');

async function embedViaProxy(app: App, model: string, input: string[]): Promise<Vector[]> {
  if (!address(app.loadConfig(), 'aiProxyUrl')) throw new Error('Managed embedding has no proxy URL configured.');
  const said = await app.use(managedAi).ask<Listed | undefined>('embeddings', { body: { model, input } });
  if (!said.ok)
    throw new Error(said.status >= 300 && !lacksAi(app.loadConfig()) ? `Managed embedding failed (HTTP ${said.status}).` : said.error);
  if (said.data?.error) throw new Error(`Managed embedding failed: ${said.data.error.message || 'unknown error'}`);
  if (!Array.isArray(said.data?.data)) throw new Error('The AI proxy returned no embeddings.');
  return said.data.data.map(({ embedding }) => embedding);
}

async function embedOllama(app: App, baseUrl: string, model: string, input: string[]): Promise<Vector[]> {
  const base = bare(baseUrl);
  const batch = await post(app, `${base}/api/embed`, { model, input }).catch(() => undefined);
  const { embeddings } = batch ? await jsonOf<{ embeddings: Vector[] }>(batch) : {};
  if (batch?.ok && embeddings?.length === input.length) return embeddings;
  // Older versions take one text at a time.
  const vectors: Vector[] = [];
  for (const prompt of input) {
    const answer = await post(app, `${base}/api/embeddings`, { model, prompt }).catch(() => undefined);
    if (!answer) throw new Error(`Ollama did not answer. Is Ollama running at ${base}?`);
    if (!answer.ok && /not found|no such model/i.test(await answer.text()))
      throw new Error(`Ollama does not have the model "${model}". Run:  ollama pull ${model}`);
    if (!answer.ok) throw new Error(`Ollama embeddings failed (HTTP ${answer.status}). Is Ollama running at ${base}?`);
    const { embedding } = await jsonOf<{ embedding: Vector }>(answer);
    if (!embedding?.length) throw new Error(`Ollama returned an empty embedding for model "${model}".`);
    vectors.push(embedding);
  }
  return vectors;
}

async function embedOpenAI(app: App, { provider, apiKey, model, baseUrl }: MemRoute, input: string[]): Promise<Vector[]> {
  if (!apiKey && provider !== 'custom')
    throw new Error('Cloud embedding needs an OpenAI API key (Settings → AI), or switch AI mode to Local.');
  const base = bare(baseUrl);
  const answer = await post(app, `${base}/embeddings`, { model, input }, apiKey).catch(() => undefined);
  if (!answer?.ok) throw new Error(`Embeddings failed at ${base} (${answer ? `HTTP ${answer.status}` : 'no answer'}).`);
  const { data } = await jsonOf<Listed>(answer);
  if (!Array.isArray(data)) throw new Error('OpenAI returned no embeddings.');
  return data.map(({ embedding }) => embedding);
}

export interface Embedded {
  vecs: Vector[];
  model: string;
  dims: number;
  local: boolean;
  fellBack?: true;
}

async function embedBy(app: App, route: MemRoute, texts: string[]): Promise<Embedded> {
  const { provider, baseUrl, model, local } = route;
  const vecs = await (provider === 'proxy'
    ? embedViaProxy(app, model, texts)
    : provider === 'ollama'
      ? embedOllama(app, baseUrl, model, texts)
      : embedOpenAI(app, route, texts));
  if (vecs.length !== texts.length || !vecs.every((vector) => vector?.length))
    throw new Error(`The model "${model}" did not give a vector for every passage.`);
  return { vecs, model, dims: vecs[0]!.length, local };
}

/** One vector for each text. The route is taken anew at each call: a switch to local holds also for a build that is under way. */
export async function embedTexts(app: App, texts: string[]): Promise<Embedded> {
  if (!texts.length) return { vecs: [], model: '', dims: 0, local: true };
  const config = app.loadConfig();
  const route = memRoute(config);
  try {
    return await embedBy(app, route, texts);
  } catch (error) {
    if (route.noFallback)
      throw new Error(`Local embedding failed and AI mode is LOCAL, so nothing was sent to the cloud. ${reasonOf(error)}`);
    if (!route.mayFallback || !route.apiKey) throw error;
    const cloud = { ...route, provider: 'openai' as const, model: route.cloudModel, local: false, baseUrl: address(config, 'openaiUrl') };
    return { ...(await embedBy(app, cloud, texts)), fellBack: true };
  }
}
