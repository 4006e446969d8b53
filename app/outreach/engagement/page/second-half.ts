import { expose, on } from '#core/page/handlers.ts';
import { baselineWalkthrough } from './baseline.ts';
import './engagement.css';
import * as handlers from './handlers.ts';
import './relationship/section.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

on._zvsWizard(baselineWalkthrough);

setTimeout(handlers._zvEngageCheck, 45_000);
setInterval(handlers._zvEngageCheck, 30 * 60_000);
