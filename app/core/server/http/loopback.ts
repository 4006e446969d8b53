import { request, type Refused, type Route } from '#core/shared/route.ts';
import type { App } from '../app.ts';

/** Asks the server's own routes over the wire, so that they have one way in. The launch key goes to no other address. */
export function makeLoopback(app: App, key: string): App['api'] {
  return async <Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer | Refused> => {
    const { path, body } = request(route, sent);
    const init = { method: route.method, headers: { 'x-zv-key': key }, ...(body !== undefined && { body }) };
    const answer = await fetch(`http://127.0.0.1:${app.port}${path}`, init);
    return (await answer.json()) as Answer | Refused;
  };
}
