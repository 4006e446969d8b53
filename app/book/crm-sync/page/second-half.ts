import { expose } from '#core/page/handlers.ts';
import * as wizard from './wizard.ts';

type Own = typeof wizard;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(wizard);
