import { route, type Route } from '#core/shared/route.ts';

/** The token with which an outside script may push data into records. The user must be able to read it, to give it to that script. */
export const ingestToken: Route<object, { ok: true; token: string }> = route('GET', '/api/component/ingest-token');
/** The old token stops working at once. */
export const rotateIngestToken: Route<object, { ok: true; token: string }> = route('POST', '/api/component/ingest-token/rotate');
