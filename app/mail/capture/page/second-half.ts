import { expose, wrap } from '#core/page/handlers.ts';
import * as handlers from './clips/handlers.ts';
import './clips/clips.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

wrap('onEvent', 'clipped pages', (before) => (event) => {
  before(event);
  // One window tells it: the one in view.
  if (event.type === 'clip_landed' && !document.hidden) void handlers._zvClipLanded(event);
});
