import { standsOnFloor } from '#core/page/floor.ts';
import { expose } from '#core/page/handlers.ts';
import * as inside from './inside.ts';
import './editors.ts';
import './ask/ask.css';
import './builder.css';
import './launch/launch.css';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);
standsOnFloor('launch', '.panel.active > #zvZLDock');

export { flush } from './drafts.ts';
export { _zvZoneLaunch } from './launch/walk.ts';
export { open } from './open.ts';
export { openZn } from './new-zone/index.ts';
