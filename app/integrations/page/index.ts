import { expose, wrap } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import * as handlers from './handlers.ts';
import './import-progress.ts';
import { mirror, upload, type ImportState } from './import/state.ts';
import { followRun } from './run/run.ts';
import { run, type RunState } from './run/state.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, ImportState, RunState {}
}
expose(handlers);
mirror(upload);
mirror(run);
wrap('onEvent', 'runs of the worker', (before) => (event) => {
  before(event);
  if (event.type === 'run') followRun(event);
});
panel({ key: 'upload', label: 'Import', icon: 'import', open: async (place) => (await import('./import/screen.ts')).openImport(place) });
panel({ key: 'run', label: 'Run', icon: 'play', open: async (place) => (await import('./run/screen.ts')).openRun(place) });
