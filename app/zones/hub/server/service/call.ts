import '#core/shared/self.ts';
import '#team/sharing/shared/config.ts';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonSentence } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { FunctionAnswer } from '../door.ts';

const patienceMs = 60_000;
/** So much a slow line carries; documents and pictures are given the time that they take. */
const bytesPerMs = 50;

/** Asks one of the product's functions as this install; throws a sentence when no answer comes. */
export async function askFunction(app: App, config: Config, url: string, body: object): Promise<FunctionAnswer> {
  const envelope = { email: (config.userEmail ?? '').toLowerCase(), installId: config.installId ?? '', token: config.appToken ?? '' };
  const sent = JSON.stringify({ ...envelope, ...body });
  const signal = AbortSignal.timeout(patienceMs + Math.ceil(sent.length / bytesPerMs));
  const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: sent, signal };
  const asked = await app.fetch('Publishes your zones, and reads what their readers did', url, request).catch((error: unknown) => {
    if (signal.aborted) throw new Refusal('The zones service did not answer in time.');
    throw new Refusal(`The zones service could not be reached: ${reasonSentence(error)}`);
  });
  const answer = Object(await asked.json().catch(() => ({}))) as FunctionAnswer['answer'];
  return { status: asked.status, worked: asked.ok && answer.ok === true, answer };
}
