import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';

const functions: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));
const loaded = [
  '_coFillNew',
  '_coRuns',
  '_etAiPromptSelected',
  '_etApolloSelected',
  '_etBulkTargetIds',
  '_etEnrichReport',
  '_etEnrichShow',
  '_etLighthouseSelected',
  '_etSubPromptVars',
  '_zvBulkStop',
  '_zvEnrichUndo',
] as const;
type Loaded = LaterOf<typeof functions, (typeof loaded)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Loaded {}
}
expose(later(functions, loaded));
