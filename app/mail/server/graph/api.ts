import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { tokens } from '../door.ts';

export interface GraphAnswer {
  id?: string;
  error?: { code?: string; message?: string };
}

/** Asks Microsoft Graph for the signed-in user; an answer that is no success fails with its own words. */
export async function askGraph({ fetch, loadConfig, use }: App, method: string, path: string, body?: object): Promise<Response> {
  const token = await use(tokens)._graphToken();
  const response = await fetch('', `${address(loadConfig(), 'graphUrl')}/me${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }) },
    ...(body && { body: JSON.stringify(body) }),
  });
  if (response.ok) return response;
  const { error } = (await response.json().catch(() => ({}))) as GraphAnswer;
  throw Object.assign(new Error(error?.message || error?.code || `Graph HTTP ${response.status}`), { status: response.status });
}
