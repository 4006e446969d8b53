import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { noAddress } from '#core/shared/addresses.ts';
import { _tdef, _transportProxyUrl, builtInDatabase } from '../../shared/transport-settings.ts';
import { plainAddress } from '../../shared/transport.ts';

const patienceMs = 30_000;
/** A file leaves at no less than this, also over the line of a train. */
const slowestUpload = 50;

/** The service answered, and said no. */
export class HubRefusal extends Error {
  readonly status: number;
  /** The organization that was asked for does not count this install among its members. */
  readonly notMember: boolean;
  constructor(status: number, answer: { error?: unknown; message?: unknown; notMember?: unknown } | null) {
    const sentence = answer?.error ?? answer?.message;
    super(typeof sentence === 'string' && sentence ? sentence : `HTTP ${status}`);
    this.status = status;
    this.notMember = answer?.notMember === true;
  }
}

export interface Call {
  method: string;
  headers?: Record<string, string>;
  sent?: unknown;
}

/** Sends JSON and reads JSON; throws a sentence. What waited for days may take minutes to arrive, so only a standstill ends it. */
export async function askHub<Answer>(app: App, purpose: string, url: string, { method, headers, sent }: Call): Promise<Answer> {
  const body = sent === undefined ? undefined : JSON.stringify(sent);
  const standstill = new AbortController();
  const sinceNews = setTimeout(
    () => standstill.abort(new Error(`nothing came for ${patienceMs / 1000} seconds`)),
    patienceMs + (body?.length ?? 0) / slowestUpload,
  );
  const init = { method, headers: { 'content-type': 'application/json', ...headers }, body, signal: standstill.signal };
  let response;
  let text = '';
  try {
    response = await app.fetch(purpose, url, init);
    const words = new TextDecoder();
    for await (const piece of response.body ?? []) {
      sinceNews.refresh();
      text += words.decode(piece, { stream: true });
    }
  } catch (error) {
    throw new Error(`The sharing service did not answer (${reasonOf(error)}).`);
  } finally {
    clearTimeout(sinceNews);
  }
  let answer;
  try {
    answer = JSON.parse(text || 'null');
  } catch {
    if (response.ok) throw new Error('The sharing service gave an answer that can’t be read.');
  }
  if (!response.ok || answer?.ok === false) throw new HubRefusal(response.status, answer);
  return answer;
}

export async function askRelay<Answer extends object>(app: App, purpose: string, op: string, sent: object = {}): Promise<Answer> {
  const config = app.loadConfig();
  const url = _transportProxyUrl(config);
  if (!url) throw new Error(noAddress('transportProxyUrl'));
  const caller = { email: plainAddress(config.userEmail), installId: config.installId, token: config.appToken };
  const noteRefused = async (appTokenRefused: boolean): Promise<void> => {
    if (config.appToken && appTokenRefused !== Boolean(config.appTokenRefused))
      await app.saveConfig((now) => (now.appToken === config.appToken ? { appTokenRefused } : {}));
  };
  try {
    const answer = await askHub<Answer>(app, purpose, url, { method: 'POST', sent: { ...sent, op, ...caller } });
    await noteRefused(false);
    return answer;
  } catch (error) {
    if (error instanceof HubRefusal && error.status === 401) await noteRefused(true);
    throw error;
  }
}

export async function askDatabase<Answer>(app: App, purpose: string, method: string, path: string, sent?: object): Promise<Answer> {
  const config = app.loadConfig();
  const [base, secret] = [_tdef(config, 'firebaseDbUrl') || builtInDatabase(config), _tdef(config, 'firebaseAuth')];
  if (!base) throw new Error(noAddress('firebaseDbUrl'));
  return askHub<Answer>(app, purpose, base + path + (secret ? `?auth=${encodeURIComponent(secret)}` : ''), { method, sent });
}
