import { expose } from '#core/page/handlers.ts';
import './brief.css';
import * as handlers from './handlers.ts';
import './skin/skin.css';
import { followBrief } from './skin/skin.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
followBrief();
