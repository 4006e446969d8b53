import { standsOnFloor } from '#core/page/floor.ts';
import { expose, on } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import { signalPoll } from './signals.ts';
import './campaigns.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
standsOnFloor('series', '.panel.active #zvZcOffer');
on._schedAlso(handlers._zvZoneCampDue);

const everyMs = 5 * 60_000;
void signalPoll();
setInterval(() => void signalPoll(), everyMs);
