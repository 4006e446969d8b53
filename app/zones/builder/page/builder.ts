import { expose } from '#core/page/handlers.ts';
import * as inside from './inside.ts';
import './editors.ts';
import './builder.css';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);

export { flush } from './drafts.ts';
export { open } from './open.ts';
