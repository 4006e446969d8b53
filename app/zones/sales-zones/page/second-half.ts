import { expose, later, loader, on, type LaterOf, type Loader } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';

const walk: Loader<typeof import('./walk.ts')> = loader(() => import('./walk.ts'));
const ofWalk = ['_zvZfWho', '_zvZfStep', '_zvZfGo', '_zvZfPick', '_zvZfType', '_zvZfDemo', '_zvZfOpen'] as const;
type Own = typeof handlers;
type Walk = LaterOf<typeof walk, (typeof ofWalk)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, Walk {}
}
expose(handlers);
expose(later(walk, ofWalk));
on._zvsWizard({ key: 'sales_zone', load: async () => (await walk()).walkthrough });
