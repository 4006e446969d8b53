import { expose } from '#core/page/handlers.ts';
import * as state from './run-state.ts';

type State = typeof state;
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
expose(state);

export { _etApolloSelected } from './apollo.ts';
export { _etLighthouseSelected } from './lighthouse.ts';
export { _coRuns } from './menu.ts';
export { _etAiPromptSelected, _etSubPromptVars } from './prompt.ts';
export { _etEnrichReport, _etEnrichShow, _zvEnrichUndo } from './report.ts';
export { _zvBulkStop } from './run-bar.ts';
export { _etBulkTargetIds } from './targets.ts';
export { _coFillNew } from './website-fill.ts';
