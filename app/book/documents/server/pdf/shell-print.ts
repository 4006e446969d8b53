import { hearShell, tellShell } from '#core/server/tell-shell.ts';

const waiting = new Map<string, PromiseWithResolvers<Uint8Array>>();
let printed = 0;

/** An answer that nobody waits for any more is dropped. */
function _shellPdfWire(): void {
  hearShell(({ __zvPdfResult: mine, id, base64, error }) => {
    if (!mine) return;
    if (base64) waiting.get(id)?.resolve(Buffer.from(base64, 'base64'));
    else waiting.get(id)?.reject(new Error(error || 'the app could not print it'));
  });
}

/** Whether this server was started by a shell that prints. */
export function _shellPdfAvailable(): boolean {
  return process.env['ZOVIRA_PRINTS'] === '1';
}

/** Has the desktop shell print an address. */
export async function _shellPdf(address: string, patienceMs = 60_000): Promise<Uint8Array> {
  if (!printed) _shellPdfWire();
  const id = `pdf_${++printed}_${Date.now()}`;
  const answer = Promise.withResolvers<Uint8Array>();
  waiting.set(id, answer);
  const late = setTimeout(() => answer.reject(new Error('the app did not print it in time')), patienceMs);
  tellShell({ __zvPdf: 1, id, address });
  try {
    return await answer.promise;
  } finally {
    clearTimeout(late);
    waiting.delete(id);
  }
}
