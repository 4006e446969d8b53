import './index.ts';
import { expose } from '#core/page/handlers.ts';
import './brief.css';
import './card/section.ts';
import './day.css';
import * as handlers from './handlers.ts';
import './skin/skin.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
