import { expose } from '#core/page/handlers.ts';
import './documents/section.ts';
import './documents/viewer-section.ts';
import { _dropInit } from './drop/window-drop.ts';
import './expose-own.ts';
import './files/files.css';
import * as handlers from './handlers.ts';
import './index.ts';
import './resources.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
_dropInit();
