import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import { signalPoll } from './signals.ts';
import './campaigns.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

const everyMs = 5 * 60_000;
void signalPoll();
setInterval(() => void signalPoll(), everyMs);
