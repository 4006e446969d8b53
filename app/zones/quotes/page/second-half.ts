import { expose } from '#core/page/handlers.ts';
import { poll } from './alerts.ts';
import * as handlers from './handlers.ts';
import './quotes.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

const everyMs = 60_000;
void poll();
setInterval(() => void poll(), everyMs);
