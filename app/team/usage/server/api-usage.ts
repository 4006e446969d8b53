import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { aiAudit } from '#ai/models/server/door.ts';
import { keyOf } from '#ai/models/shared/vendors.ts';
import { addUsageUser, liveUsage, removeUsageUser, usageReport, usageUsers, type LiveUsage } from '../shared/api-usage.ts';
import type { UsageUser } from '../shared/config.ts';

const monthMs = 30 * 86_400_000;
const keyNames = { openai: 'openaiKey', anthropic: 'anthropicKey', gemini: 'googleKey' } as const;

/** The calls of models that this install made in the last 30 days. */
async function callsOf(app: App): Promise<{ at: number; provider: string }[]> {
  const calls = [];
  for await (const { actionType, timestamp, details } of app.use(aiAudit).newestFirst()) {
    const at = Date.parse(timestamp);
    if (at < app.now() - monthMs) break;
    if (actionType === 'model_call' && (details.leftTheMachine || details.local)) calls.push({ at, provider: details.provider ?? '' });
  }
  return calls;
}

/** The providers whose key in this install is that user's: the audit log tells of no others. */
function usedHere(config: Config, user: UsageUser): string[] {
  return Object.entries(keyNames).flatMap(([provider, name]) => (user[name] && user[name] === keyOf(config, provider) ? provider : []));
}

interface Result {
  num_model_requests?: number;
  input_tokens?: number;
  output_tokens?: number;
  amount?: { value?: number };
}

async function openaiUsage(app: App, key: string): Promise<LiveUsage['openai']> {
  const read = async (what: string): Promise<Result[]> => {
    const url = `${address(app.loadConfig(), 'openaiUrl')}/organization/${what}?start_time=${Math.floor((app.now() - monthMs) / 1000)}&limit=31`;
    const response = await app.fetch('Reading what an OpenAI key was used for', url, {
      headers: { authorization: `Bearer ${key}` },
      signal: AbortSignal.timeout(30_000),
    });
    const { data = [], error } = (await response.json().catch(() => ({}))) as {
      data?: { results?: Result[] }[];
      error?: { message?: string };
    };
    if (!response.ok) throw new Error(`OpenAI ${response.status}: ${error?.message ?? 'it tells no usage for this key'}`);
    return data.flatMap(({ results = [] }) => results);
  };
  const [used, costs] = await Promise.all([read('usage/completions'), read('costs')]);
  const sum = (results: Result[], of: (result: Result) => number | undefined): number =>
    results.reduce((total, result) => total + Number(of(result) ?? 0), 0);
  if (!used.length) return undefined;
  return {
    requests: sum(used, (one) => one.num_model_requests),
    inputTokens: sum(used, (one) => one.input_tokens),
    outputTokens: sum(used, (one) => one.output_tokens),
    estimatedCost: sum(costs, (one) => one.amount?.value),
  };
}

async function reportOf(app: App): Promise<string[]> {
  const [config, calls] = [app.loadConfig(), await callsOf(app)];
  const requests = (fits: (call: (typeof calls)[number]) => boolean): string =>
    `${calls.filter(fits).length.toLocaleString('en-US')} requests`;
  const users = (config.usageUsers ?? []).map((user) => ({ name: user.name, own: usedHere(config, user) })).filter(({ own }) => own.length);
  const [today, started] = [new Date(app.now()).setHours(0, 0, 0, 0), performance.timeOrigin];
  return [
    ...users.map(({ name, own }) => `${name}  ${requests(({ provider }) => own.includes(provider))} ← you`),
    `Last 30d: ${requests(() => true)}`,
    `Today: ${requests(({ at }) => at >= today)}`,
    `This run: ${requests(({ at }) => at >= started)}`,
  ];
}

const key = z.string().trim().optional();
const index = z.coerce.number().int().nonnegative();

export const apiUsageRoutes: Answered[] = [
  answer(usageUsers, {}, (_, app) => ({ ok: true, users: app.config.forPage().usageUsers ?? [] })),
  answer(addUsageUser, { name: z.string().trim().min(1), openaiKey: key, anthropicKey: key, googleKey: key }, async (user, app) => {
    await app.saveConfig(({ usageUsers = [] }) => ({ usageUsers: [...usageUsers, user] }));
    return { ok: true };
  }),
  answer(removeUsageUser, { index, name: z.string() }, async ({ index, name }, app) => {
    await app.saveConfig(({ usageUsers = [] }) => {
      const at = usageUsers[index]?.name === name ? index : usageUsers.findIndex((user) => user.name === name);
      return at < 0 ? {} : { usageUsers: usageUsers.toSpliced(at, 1) };
    });
    return { ok: true };
  }),
  answer(liveUsage, { index }, async ({ index }, app) => {
    const config = app.loadConfig();
    const user = config.usageUsers?.[index];
    if (!user) return refuse(404, 'That user is not on the list any more.');
    const requests = usedHere(config, user).includes('anthropic')
      ? (await callsOf(app)).filter(({ provider }) => provider === 'anthropic').length
      : 0;
    try {
      const openai = user.openaiKey && (await openaiUsage(app, user.openaiKey));
      return { ok: true, ...(openai && { openai }), ...(requests > 0 && { anthropic: { requests } }) };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  }),
  answer(usageReport, {}, async (_, app) => ({ ok: true, lines: await reportOf(app) })),
];
