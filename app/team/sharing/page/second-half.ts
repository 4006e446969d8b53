import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './shares-card.ts';
import './sharing.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
