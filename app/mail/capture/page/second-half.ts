import { addToContextMenu } from '#core/page/context-menu.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import * as chooser from './chooser/handlers.ts';
import { watchCopied } from './chooser/copied.ts';
import { isCapturing } from './capture.ts';
import { tellOnce } from './clips/actions.ts';
import * as clips from './clips/handlers.ts';
import './clips/clips.css';
import * as capture from './handlers.ts';
import * as selection from './selection/handlers.ts';
import { offerSelection } from './selection/menu.ts';
import './selection/selection.css';
import { takeStaged } from './start-up.ts';
import { shared, type CaptureState } from './state.ts';

type Capture = typeof capture;
type Chooser = typeof chooser;
type Clips = typeof clips;
type Selection = typeof selection;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Capture, Chooser, Clips, Selection {
    readonly _captureState: CaptureState | null;
  }
}
expose(capture);
Object.defineProperty(window, '_captureState', { get: () => shared.state });
expose(chooser);
expose(clips);
expose(selection);
addToContextMenu(offerSelection);

wrap('onEvent', 'clips', (before) => (event) => {
  before(event);
  // A window in view comes first; the others find the clip taken. Where the user writes in the form, it waits for another page.
  if (event.type === 'clip') setTimeout(() => isCapturing() || void takeStaged(event.token), document.hidden ? 400 : 0);
});
void capture._captureCheckUrl();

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
