import { expose } from '#core/page/handlers.ts';
import * as pickers from './pickers.ts';

type Own = typeof pickers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(pickers);
