import { expose } from '#core/page/handlers.ts';
import './index.ts';
import * as composer from './composer/handlers.ts';

type Own = typeof composer;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(composer);
