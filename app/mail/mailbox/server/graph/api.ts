import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { tokens } from '../door.ts';

export interface GraphAnswer {
  id?: string;
  error?: { code?: string; message?: string };
}

/** What Graph refused; without a status it was never asked. */
export interface GraphError extends Error {
  status?: number;
  code?: string;
}

/** Asks Microsoft Graph for the signed-in user, with a body of JSON or of text; an answer that is no success fails with its own words. */
export async function askGraph(
  { fetch, loadConfig, use }: App,
  method: string,
  path: string,
  body?: object | string,
  what = 'Graph',
): Promise<Response> {
  const token = await use(tokens)._graphToken();
  const response = await fetch('', `${address(loadConfig(), 'graphUrl')}/me${path}`, {
    method,
    headers: {
      authorization: `Bearer ${token}`,
      ...(body && { 'content-type': typeof body === 'string' ? 'text/plain' : 'application/json' }),
    },
    ...(body && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
  });
  if (response.ok) return response;
  const { error } = (await response.json().catch(() => ({}))) as GraphAnswer;
  const reason = new Error(error?.message || error?.code || `${what} HTTP ${response.status}`);
  throw Object.assign(reason, { status: response.status, code: error?.code });
}
