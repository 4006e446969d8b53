import { expose } from '#core/page/handlers.ts';
import * as state from './page-state.ts';
import './duplicates.css';

type State = typeof state;
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
expose(state);

export { _dupesShowErrors } from './leftovers.ts';
export { _dupesDoMerge, _dupesMergeAll, _dupesMergeGroup, _dupesRefreshGrids } from './merge.ts';
export { _dupesScan, chooseType, openDuplicates, showDuplicates } from './page.ts';
