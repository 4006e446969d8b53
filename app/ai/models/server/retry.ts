import { phrase } from '#core/shared/phrase.ts';

/** One answer of a provider, read whole. */
export interface Answered {
  status: number;
  headers: Headers;
  text: string;
}
export interface Retried extends Answered {
  /** The milliseconds slept between the attempts. */
  waited: number;
  /** The tokens a minute that the provider allows, where it says so. */
  limitTokens?: number;
  outOfCredit?: boolean;
  tooLarge?: TooLarge;
}
interface TooLarge {
  requested?: number;
  limit?: number;
}
export const shareThatFits = ({ requested, limit }: TooLarge): number => (requested && limit ? limit / requested : 0.5);
export interface Patience {
  log(line: string): void;
  sleep(ms: number): Promise<unknown>;
}

const attempts = 3;
/** Too many requests, unavailable, overloaded. */
const retried: ReadonlySet<number> = new Set([429, 503, 529]);
const noCredit = /insufficient_quota|credit balance is too low|no credits? (left|remaining)/i;

/** What a refusal means: some providers tell of an empty account and of a wrong key as they do of a bad request. */
export function meantBy({ status, text }: Answered): number {
  if (noCredit.test(text)) return 402;
  return /api key not valid/i.test(text) ? 401 : status;
}

function _aiLimitTokens(headers: Headers): number | undefined {
  const names = ['x-ratelimit-limit-tokens', 'anthropic-ratelimit-input-tokens-limit', 'anthropic-ratelimit-tokens-limit'];
  return names.map((name) => Number(headers.get(name))).find((limit) => limit > 0);
}

function _aiTooLarge(text: string): TooLarge | undefined {
  const count = (after: RegExp): number | undefined => Number(after.exec(text)?.[1]?.replaceAll(',', '')) || undefined;
  const [limit, requested] = [count(/\blimit:? ([\d,]+)/i), count(/\brequested:? ([\d,]+)/i)];
  return /request too large/i.test(text) || (limit && requested && requested > limit) ? { requested, limit } : undefined;
}

function waitAfter(attempt: number, { headers, text }: Answered): number {
  const [, amount, unit] = /(?:try again|retry) in ([\d.]+) ?(ms|s)/i.exec(text) ?? [];
  const told = [Number(headers.get('retry-after')) * 1000, Number(amount) * (unit?.toLowerCase() === 's' ? 1000 : 1)];
  return Math.min(30_000, Math.max(1000, Math.ceil(told.find((ms) => ms > 0) ?? attempt * 2000) + 400));
}

/** Asks until the provider has room, three times at most; never where waiting can't help. */
export async function _fetchAiWithRetry(ask: () => Promise<Answered>, label: string, { log, sleep }: Patience): Promise<Retried> {
  for (let attempt = 1, waited = 0; ; attempt += 1) {
    const answered = await ask();
    const { status, headers, text } = answered;
    const outcome = { ...answered, waited, limitTokens: _aiLimitTokens(headers) };
    if (status === 429 && noCredit.test(text)) {
      log(`[ai] ${label} 429 OUT OF CREDIT — not retrying; nothing to wait for`);
      return { ...outcome, outOfCredit: true };
    }
    const tooLarge = status === 429 && _aiTooLarge(text);
    if (tooLarge) {
      const sizes = `${tooLarge.requested ?? '?'} tokens against a ${tooLarge.limit ?? '?'} ceiling`;
      log(`[ai] ${label} 429 REQUEST TOO LARGE (${sizes}) — not retrying; this needs a smaller request, not a wait`);
      return { ...outcome, tooLarge, limitTokens: tooLarge.limit ?? outcome.limitTokens };
    }
    if (!retried.has(status) || attempt === attempts) return outcome;
    const wait = waitAfter(attempt, answered);
    log(`[ai] ${label} ${status} — waiting ${Math.round(wait / 1000)}s then retrying (attempt ${attempt + 1}/${attempts})`);
    await sleep(wait);
    waited += wait;
  }
}

/** The sentence in a refusal: most wrap it in JSON, and what stands before a server that is down answers with a page. */
function sentenceIn(text: string): string {
  try {
    const [refusal] = [JSON.parse(text) as { error?: string | { message?: unknown }; message?: unknown }].flat();
    const said = typeof refusal?.error === 'string' ? refusal.error : (refusal?.error?.message ?? refusal?.message);
    return typeof said === 'string' && said ? said : text;
  } catch {
    return /<title>\s*([^<]+)/i.exec(text)?.[1]?.trim() ?? text;
  }
}

/** What a person reads when the call still failed. */
export function _aiRetryErr(label: string, { status, text, waited, tooLarge, outOfCredit }: Retried): string {
  if (tooLarge) {
    const { requested, limit } = tooLarge;
    const sizes = requested && limit ? ` (${requested.toLocaleString()} tokens against a ${limit.toLocaleString()}/min ceiling)` : '';
    return `${label}: that request was larger than your whole per-minute token allowance${sizes}. It has to be split, not retried.`;
  }
  if (outOfCredit)
    return `${label}: your account has no credit left (429 insufficient_quota). Waiting will not help — add credit on the ${label} billing page, or switch provider under Settings → AI Provider.`;
  const body = sentenceIn(text).slice(0, 300);
  const account = `${label.replace(/^Your /, '')} account`;
  if (status !== 429) return `${label} API ${status}${waited ? ` after ${attempts} tries` : ''}${phrase(': ', body)}`;
  return `${label} rate limit (429) — retried ${attempts} times over ${Math.round(waited / 1000)}s and the limit was still hit. This is a ceiling on your ${account}, not a zovira error. ${body}`;
}

/** Turns Anthropic's refusal of a key without a workspace into what the user can do about it. */
export function _aiWorkspaceHint(message: string): string {
  if (!/anthropic-workspace-id|not scoped to a workspace/i.test(message)) return message;
  return `This Anthropic key is identity-linked (a service-account or personal key), so every request has to say which workspace it acts in. Paste your workspace id (wrkspc_…) into Settings → Integrations → AI → Anthropic workspace ID — or swap in a key scoped to a single workspace, which needs no id at all. [${message.slice(0, 160)}]`;
}
