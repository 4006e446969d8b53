import { addToContextMenu } from '#core/page/context-menu.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import * as clips from './clips/handlers.ts';
import './clips/clips.css';
import * as selection from './selection/handlers.ts';
import { offerSelection } from './selection/menu.ts';
import './selection/selection.css';

type Clips = typeof clips;
type Selection = typeof selection;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Clips, Selection {}
}
expose(clips);
expose(selection);
addToContextMenu(offerSelection);

wrap('onEvent', 'clipped pages', (before) => (event) => {
  before(event);
  // One window tells it: the one in view.
  if (event.type === 'clip_landed' && !document.hidden) void clips._zvClipLanded(event);
});
