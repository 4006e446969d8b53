import { expose } from '#core/page/handlers.ts';
import './competitors.css';
import * as handlers from './handlers.ts';
import './org-map/card.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
