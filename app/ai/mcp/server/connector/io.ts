import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { request, type Refused, type Route } from '#core/shared/route.ts';
import { outsideMark } from '../../shared/allow.ts';

/** The way to the running app. A refusal is thrown in the route's own words, which the model reads. */
export interface Io {
  api<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Exclude<Answer, Refused>>;
  /** Sends a file as it is; the rest goes into the query. */
  put<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent, bytes: Buffer, mime?: string): Promise<Answer>;
}

export const keyFileIn = (dataDir: string): string => join(dataDir, 'mcp.key');

export function makeIo(port: string, dataDir: string): Io {
  async function send<Answer>(method: string, path: string, what: string, type: string, body?: string | Buffer): Promise<Answer> {
    // Read each time: the app makes a new one whenever it starts.
    const readKey = (): Promise<string> => readFile(keyFileIn(dataDir), 'utf8');
    const sendWith = (key: string): Promise<Response> => {
      const headers = { 'x-zv-via': outsideMark, 'x-zv-key': key, 'content-type': type };
      return fetch(`http://127.0.0.1:${port}${path}`, { method, headers, body, signal: AbortSignal.timeout(290_000) });
    };
    let response: Response;
    try {
      const key = await readKey();
      response = await sendWith(key);
      // An app that is just starting takes requests before it has left its key.
      const newKey = response.status === 403 ? await readKey() : key;
      if (newKey !== key) response = await sendWith(newKey);
    } catch (error) {
      if ((error as Error).name === 'TimeoutError')
        throw new Error('zovira is still at work on that. Look in a while whether it was done before you ask for it again.', {
          cause: error,
        });
      throw new Error('zovira does not answer. Ask the user to open the zovira app, then try again.', { cause: error });
    }
    const answer = (await response.json().catch(() => undefined)) as Partial<Refused> | undefined;
    if (!response.ok || !answer || answer.ok === false)
      throw new Error(answer?.error || `zovira answered ${response.status} on ${what}`, { cause: response.status });
    return answer as Answer;
  }
  return {
    api(route, sent) {
      const { path, body } = request(route, sent);
      return send(route.method, path, path, 'application/json', body);
    },
    put: (route, sent, bytes, mime = 'application/octet-stream') =>
      send(route.method, request({ ...route, method: 'GET' }, sent).path, 'the file', mime, bytes),
  };
}
