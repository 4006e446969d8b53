import type { App } from '#core/server/app.ts';
import { isUnreached, reasonSentence } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';

/** `status` is absent where no answer came: then nobody knows whether the service did it, unless it was `unheard` of. */
export type Failed = Refused & { status?: number; unheard?: boolean };

/** Posts to one of the product's services; never throws. `name` stands before the status of a failure that comes without a sentence. */
export async function postTo<Answer extends { ok: true }>(
  app: App,
  url: string,
  sent: object,
  purpose: string,
  name: string,
): Promise<Answer | Failed> {
  try {
    const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(sent) };
    const response = await app.fetch(purpose, url, { ...init, signal: AbortSignal.timeout(30_000) });
    const answer = Object(await response.json().catch(() => ({}))) as { ok?: boolean; error?: string };
    const { status } = response;
    return response.ok && answer.ok === true ? (answer as Answer) : { ok: false, error: answer.error || `${name} ${status}`, status };
  } catch (error) {
    return { ok: false, error: `${name} could not be reached: ${reasonSentence(error)}`, ...(isUnreached(error) && { unheard: true }) };
  }
}
