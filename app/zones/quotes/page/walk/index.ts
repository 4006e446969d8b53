import { expose } from '#core/page/handlers.ts';
import * as inside from './inside.ts';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);

export { open } from './walk.ts';
