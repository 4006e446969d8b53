import { expose } from '#core/page/handlers.ts';
import * as lost from './lost/controls.ts';

type Own = typeof lost;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(lost);
