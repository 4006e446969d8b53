import { expose } from '#core/page/handlers.ts';
import './calls/calls.css';
import * as handlers from './handlers.ts';
import './held/held.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

// A window that was loading, or not there, has missed what the shell told.
addEventListener('focus', () => void handlers._zvMeetLivePoll());
void handlers._zvMeetLivePoll();
void handlers._txSendLeft();
