import './sky.css';
import { expose } from '#core/page/handlers.ts';
import { bootDeep } from './deep.ts';
import * as handlers from './handlers.ts';
import { bootIdle } from './idle.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
bootDeep();
bootIdle();
