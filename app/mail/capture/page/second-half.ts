import { addToContextMenu } from '#core/page/context-menu.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import * as chooser from './chooser/handlers.ts';
import { watchCopied } from './chooser/copied.ts';
import { tellOnce } from './clips/actions.ts';
import * as clips from './clips/handlers.ts';
import './clips/clips.css';
import * as selection from './selection/handlers.ts';
import { offerSelection } from './selection/menu.ts';
import './selection/selection.css';

type Chooser = typeof chooser;
type Clips = typeof clips;
type Selection = typeof selection;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Chooser, Clips, Selection {}
}
expose(chooser);
expose(clips);
expose(selection);
addToContextMenu(offerSelection);

wrap('onEvent', 'clipped pages', (before) => (event) => {
  before(event);
  if (event.type === 'clip_landed') void tellOnce(event);
});

wrap('onEvent', 'texts to file', (before) => (event) => {
  before(event);
  if (event.type === 'capture_pending') void chooser._zvSelCapPoll();
});
/** The server tells of each text; the poll is for what came while nobody listened. */
const pollEveryMs = 20_000;
setInterval(() => void on._zvSelCapPoll(), pollEveryMs);
setTimeout(() => void on._zvSelCapPoll(), 2000);
watchCopied();
