import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';

const functions: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));
const loaded = ['_ccmConfirm', '_ccmNavigateToRecord', '_ccmOpen', '_ccmReject'] as const;

type Own = typeof handlers;
type Loaded = LaterOf<typeof functions, (typeof loaded)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, Loaded {}
}
expose(handlers);
expose(later(functions, loaded));
