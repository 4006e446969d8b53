import { whoami } from '#core/shared/server.ts';
import type { Shell } from './shell.ts';

/** Reads a JSON answer of the server; null for every failure. */
export async function _trayGet({ address, key }: Pick<Shell, 'address' | 'key'>, path: string): Promise<unknown> {
  try {
    const answer = await fetch(address + path, { headers: { 'X-ZV-Key': key }, signal: AbortSignal.timeout(3000) });
    return await answer.json();
  } catch {
    return null;
  }
}

/** Whether a server of the app's has the port, though not this launch's own: it refuses in its own way, and the key stays here. */
export async function isServedByApp(address: string): Promise<boolean> {
  try {
    const answer = await fetch(address + whoami.path, { signal: AbortSignal.timeout(3000) });
    return answer.status === 403 && ((await answer.json()) as { ok?: unknown }).ok === false;
  } catch {
    return false;
  }
}

/** Tells the server something that only the shell knows; one that is busy or gone misses it. */
export async function tellServer({ address, key }: Pick<Shell, 'address' | 'key'>, path: string, news: object): Promise<void> {
  const headers = { 'X-ZV-Key': key, 'content-type': 'application/json' };
  try {
    const answer = await fetch(address + path, {
      method: 'POST',
      headers,
      body: JSON.stringify(news),
      signal: AbortSignal.timeout(30_000),
    });
    await answer.arrayBuffer();
  } catch {
    // What it was about stays where it is: a file with the user, a new version at its address.
  }
}

/** Hands the server a spreadsheet that the shell was given. Whether it makes an offer of it is the server's to decide. */
export const _sheetPost = (shell: Pick<Shell, 'address' | 'key'>, sheet: { path: string; source: string }): Promise<void> =>
  tellServer(shell, '/api/sheet/observe', sheet);
