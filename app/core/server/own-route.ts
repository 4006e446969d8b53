import type { Refused, Route } from '#core/shared/route.ts';
import type { App } from './app.ts';
import { Refusal } from './reply.ts';

/** Asks one of the server's own routes, for work that can't go on without it: a refusal is thrown in the route's own words. */
export async function askSelf<Sent, Answer>(app: App, route: Route<Sent, Answer>, sent: Sent): Promise<Exclude<Answer, Refused>> {
  if (!app.answers(route)) throw new Error(`HTTP 404 ${route.path}`);
  const answer = await app.api(route, sent);
  const { ok, error, ...more } = Object(answer) as { ok?: boolean; error?: string };
  if (ok === false) throw new Refusal(error || `${route.path} refused`, more);
  return answer as Exclude<Answer, Refused>;
}
