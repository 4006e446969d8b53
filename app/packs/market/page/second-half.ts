import { expose, later, loader, type LaterOf, type Loader } from '#core/page/handlers.ts';

const county: Loader<typeof import('./county/index.ts')> = loader(() => import('./county/index.ts'));

interface Own extends LaterOf<typeof county, '_reCtyOpen' | '_reCtyLine'> {}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(later(county, ['_reCtyOpen', '_reCtyLine']));
