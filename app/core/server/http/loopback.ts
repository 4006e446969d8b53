import { request as send } from 'node:http';
import { json } from 'node:stream/consumers';
import { request, type Refused, type Route } from '#core/shared/route.ts';
import type { App } from '../app.ts';
import { callerMark, callerMode, callerWindow, markHeader, modeHeader, windowHeader } from '../caller-mark.ts';

/** Asks the server's own routes over the wire, so that they have one way in. The launch key goes to no other address. */
export function makeLoopback(app: App, key: string): App['api'] {
  return <Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer | Refused> => {
    const { path, body } = request(route, sent);
    const mark = callerMark();
    const window = callerWindow();
    const mode = callerMode();
    // Node leaves the length out where a method seldom has a body, and what follows is then no request.
    const headers = {
      'x-zv-key': key,
      ...(mark && { [markHeader]: mark }),
      ...(window && { [windowHeader]: window }),
      ...(mode && { [modeHeader]: mode }),
      ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
    };
    const to = { host: '127.0.0.1', port: app.port, path, method: route.method, headers };
    // Not `fetch`, whose first call holds the server for 20 ms while it loads.
    return new Promise((answered, failed) => {
      const asked = send(to, (answer) => void json(answer).then((said) => answered(said as Answer | Refused), failed));
      asked.on('error', failed).end(body);
    });
  };
}
