import { expose, wrap } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './index.ts';
import { followRun } from './run/run.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
wrap('onEvent', 'runs of the worker', (before) => (event) => {
  before(event);
  if (event.type === 'run') followRun(event);
});
