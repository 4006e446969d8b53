import type { IncomingMessage } from 'node:http';
import type { App } from '#core/server/app.ts';
import { sameSecret } from '#core/server/http/secret.ts';

/** An outside script sends `Authorization: Bearer` and the token; while the App Lock is engaged there is none to match. */
export function makeIngestCheck(app: App): (req: IncomingMessage) => boolean {
  return (req) => {
    const [, token] = /^bearer (.*)$/i.exec(req.headers.authorization ?? '') ?? [];
    return !!token && sameSecret(token.trim(), app.loadConfig().ingestToken ?? '');
  };
}
