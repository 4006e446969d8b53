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

/** Hands the server a spreadsheet that the shell was given. Whether it makes an offer of it is the server's to decide. */
export async function _sheetPost({ address, key }: Pick<Shell, 'address' | 'key'>, sheet: { path: string; source: string }): Promise<void> {
  const headers = { 'X-ZV-Key': key, 'content-type': 'application/json' };
  try {
    const answer = await fetch(`${address}/api/sheet/observe`, {
      method: 'POST',
      headers,
      body: JSON.stringify(sheet),
      signal: AbortSignal.timeout(30_000),
    });
    await answer.arrayBuffer();
  } catch {
    // The file is still where the user keeps it.
  }
}
