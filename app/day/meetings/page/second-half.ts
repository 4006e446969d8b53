import { expose } from '#core/page/handlers.ts';
import './calls/calls.css';
import * as handlers from './handlers.ts';
import './held/held.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

/** What the shell told a window that was loading, or not there, and what a window that was closed had recorded. */
function catchUp(): void {
  void handlers._zvMeetLivePoll();
  void handlers._txSendLeft();
}
addEventListener('focus', catchUp);
catchUp();
