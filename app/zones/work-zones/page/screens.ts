import { expose } from '#core/page/handlers.ts';
import * as inside from './inside.ts';
import './work-zones.css';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);

export { open } from './panel/panel.ts';
export { openSheet } from './sheet/sheet.ts';
export { openWalk } from './walk/walk.ts';
