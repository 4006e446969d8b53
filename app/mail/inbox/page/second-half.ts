import './index.ts';
import { expose } from '#core/page/handlers.ts';
import './conversation/conversation.css';
import './rail/rail.css';
import './reader/reader.css';
import './reply/reply.css';
import './actions/row-menu.ts';
import * as handlers from './handlers.ts';
import './lists/follow.ts';
import './lists/lists.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
