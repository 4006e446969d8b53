import { cdp } from 'vitest/browser';

// The files of one worker share a browser, and each must find it as a new user would.
localStorage.clear();
sessionStorage.clear();
// Where the last file pressed, the mouse would still rest on whatever is drawn, and take its hover text.
await cdp().send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: -1, y: -1 });
