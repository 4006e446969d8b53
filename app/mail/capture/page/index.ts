import { expose, on, wrap } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { isCapturing } from './capture.ts';
import * as handlers from './handlers.ts';
import { takeStaged } from './start-up.ts';
import { shared, type CaptureState } from './state.ts';
import './capture.css';
import './clips-card.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    readonly _captureState: CaptureState | null;
  }
}
expose(handlers);
panel({ key: 'clips', label: 'Clips', icon: 'bookmark', tables: ['clip'], open: (place) => on._clipsOpen(place) });
Object.defineProperty(window, '_captureState', { get: () => shared.state });

wrap('onEvent', 'clips', (before) => (event) => {
  before(event);
  // A window in view comes first; the others find the clip taken. Where the user writes in the form, it waits for another page.
  if (event.type === 'clip') setTimeout(() => isCapturing() || void takeStaged(event.token), document.hidden ? 400 : 0);
});
window.addEventListener('load', () => void handlers._captureCheckUrl(), { once: true });
