// The managed AI: holds the vendors' keys, so that an install needs none. Its settings are AI_KEY (OpenAI's), AI_MODELS,
// AI_MONTHLY_TOKENS, CENSUS_KEY and PAGESPEED_KEY; AI_URL, CENSUS_URL and PAGESPEED_URL point it at other servers.
import { z } from 'zod';
import { address, cloudPaths, type OutsideService } from '#core/shared/addresses.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, movesWithAddress, operation, Refusal, type Cloud, type CloudService, type Endpoint } from '../cloud.ts';

const path = cloudPaths.aiProxyUrl;
const usualModels = 'gpt-4o,gpt-4o-mini,text-embedding-3-small';
const usualAllowance = 5_000_000;

interface Relayed {
  status: number;
  /** Absent where the answer was no JSON. */
  data?: { choices?: { message?: { content?: string } }[]; usage?: { total_tokens?: number }; error?: { message?: string; code?: string } };
}

function baseOf(cloud: Cloud, setting: string, service: OutsideService): string {
  return address({ [service]: cloud.setting(setting) }, service);
}

async function relay(vendor: string, url: string, init: RequestInit = {}): Promise<Relayed> {
  try {
    const answer = await fetch(url, { ...init, signal: AbortSignal.timeout(170_000) });
    return { status: answer.status, data: (await answer.json().catch(() => undefined)) as Relayed['data'] };
  } catch {
    throw new Refusal(502, `The zovira AI service could not reach ${vendor}. Try again in a moment.`);
  }
}

/** Adds to what a user has spent this month, and gives the sum. */
function spend(cloud: Cloud, { email }: Caller, tokens: number): number {
  const month = new Date(cloud.now()).toISOString().slice(0, 7);
  return cloud.db
    .prepare('INSERT INTO ai_use VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET tokens = tokens + excluded.tokens RETURNING tokens')
    .pluck()
    .get(email, month, tokens) as number;
}

async function askModel(cloud: Cloud, caller: Caller, api: string, body: { model: string }): Promise<Relayed> {
  const key = cloud.setting('AI_KEY');
  if (!key)
    throw new Refusal(503, 'This zovira cloud offers no AI. Add a key of your own in Settings → Integrations → AI.', { noAi: true });
  const offered = (cloud.setting('AI_MODELS') ?? usualModels).split(/\s*,\s*/);
  if (!offered.includes(body.model))
    throw new Refusal(400, `The zovira AI service does not offer ${body.model}. Choose ${offered[0]} in Settings → Integrations → AI.`);
  if (spend(cloud, caller, 0) >= Number(cloud.setting('AI_MONTHLY_TOKENS') ?? usualAllowance))
    throw new Refusal(
      402,
      'This month’s allowance of the zovira AI service is used up. Add a key of your own in Settings → Integrations → AI.',
    );

  // Counted beforehand, so that many requests at once can't all slip under the allowance.
  const sent = JSON.stringify({ ...body, stream: undefined, n: undefined });
  const guessed = Math.ceil(sent.length / 4);
  spend(cloud, caller, guessed);
  let used = 0;
  try {
    const init = { method: 'POST', headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json' }, body: sent };
    const { status, data } = await relay('its AI provider', `${baseOf(cloud, 'AI_URL', 'openaiUrl')}/${api}`, init);
    if (status < 300) used = data?.usage?.total_tokens ?? guessed;
    // The account is ours: what the vendor says of it is nothing that a user could act on, and may quote the key.
    if (status === 401 || status === 403 || JSON.stringify(data?.error ?? '').includes('insufficient_quota')) {
      cloud.log(`[ai] the vendor refuses this cloud's account (${status})`);
      throw new Refusal(
        503,
        'The zovira AI service is not available right now. Try again later, or add a key of your own in Settings → Integrations → AI.',
      );
    }
    return { status, data };
  } finally {
    spend(cloud, caller, used - guessed);
  }
}

/** An answer that the cloud itself needs, counted against a user's allowance; empty where the model gave none. */
export async function answerFor(cloud: Cloud, email: string, messages: { role: string; content: string }[]): Promise<string> {
  const [model = ''] = (cloud.setting('AI_MODELS') ?? usualModels).split(/\s*,\s*/);
  const body = { model, messages, max_completion_tokens: 700 };
  const { data } = await askModel(cloud, { email, installId: '' }, 'chat/completions', body);
  return data?.choices?.[0]?.message?.content?.trim() ?? '';
}

const request = { body: z.looseObject({ model: z.string() }) };
const large = { maxBytes: 4 * 1024 * 1024 };
const generation = (op: string, api: string): Endpoint =>
  forInstalls(operation(path, op, large), request, ({ body }, cloud, caller) => askModel(cloud, caller, api, body));

const embeddings = forInstalls(operation(path, 'embeddings', large), request, async ({ body }, cloud, caller) => {
  const { status, data } = await askModel(cloud, caller, 'embeddings', body);
  return status === 200 && data ? { ok: true, data } : { ok: false, error: data?.error?.message ?? `The AI provider answered ${status}.` };
});

const area = { year: z.coerce.number().int().min(2009).max(2100), zip: z.string().regex(/^\d{5}$/), get: z.string().regex(/^\w+(,\w+)*$/) };
const census = forInstalls(operation(path, 'census'), area, async ({ year, zip, get }, cloud) => {
  const key = cloud.setting('CENSUS_KEY');
  const query = new URLSearchParams({ get, for: `zip code tabulation area:${zip}`, ...(key && { key }) });
  const { status, data } = await relay('the Census Bureau', `${baseOf(cloud, 'CENSUS_URL', 'censusUrl')}/${year}/acs/acs5?${query}`);
  // A wrong key is answered with a page for people.
  return { status, data, keyProblem: status === 200 && !data };
});

const site = { url: z.url({ protocol: /^https?$/ }), strategy: z.enum(['mobile', 'desktop']), category: z.string().regex(/^[a-z-]+$/) };
const pagespeed = forInstalls(operation(path, 'pagespeed'), site, (sent, cloud) => {
  const key = cloud.setting('PAGESPEED_KEY');
  const query = new URLSearchParams({ ...sent, ...(key && { key }) });
  return relay('PageSpeed', `${baseOf(cloud, 'PAGESPEED_URL', 'pageSpeedUrl')}/runPagespeed?${query}`);
});

/** What the model is told for each reading that packs ask for; what they gathered follows. */
const readings: Record<string, string> = {
  area: 'You describe a neighbourhood to somebody who may buy a home there. Use only the figures given, name the year of each, and say nothing about who lives there that fair housing rules forbid.',
};
const reading = { task: z.string(), mode: z.string().default(''), receipts: z.unknown(), maxTokens: z.number().int().positive().max(4000) };
const packRead = forInstalls(operation(path, 'pack_read', large), reading, async (sent, cloud, caller) => {
  const { task, mode, receipts, maxTokens } = sent;
  if (!Object.hasOwn(readings, task)) throw new Refusal(404, `The zovira AI service has no reading called ${task}.`);
  const [model = ''] = (cloud.setting('AI_MODELS') ?? usualModels).split(/\s*,\s*/);
  const messages = [
    { role: 'system', content: [readings[task], mode && `Write it as: ${mode}.`].filter(Boolean).join(' ') },
    { role: 'user', content: typeof receipts === 'string' ? receipts : JSON.stringify(receipts) },
  ];
  const body = { model, messages, max_completion_tokens: maxTokens };
  const { status, data } = await askModel(cloud, caller, 'chat/completions', body);
  const text = data?.choices?.[0]?.message?.content?.trim();
  return text ? { ok: true, text, model } : { ok: false, error: data?.error?.message ?? `The AI provider answered ${status}.` };
});

export const ai: CloudService = {
  tables:
    'CREATE TABLE IF NOT EXISTS ai_use (email TEXT NOT NULL, month TEXT NOT NULL, tokens INTEGER NOT NULL, PRIMARY KEY (email, month))',
  readdress: [movesWithAddress('ai_use', 'email')],
  endpoints: [
    generation('openai-chat', 'chat/completions'),
    generation('openai-responses', 'responses'),
    embeddings,
    census,
    pagespeed,
    packRead,
  ],
};
