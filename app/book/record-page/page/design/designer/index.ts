import { expose } from '#core/page/handlers.ts';
import '../../editor/editor.css';
import './designer.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { openDesigner } from './screen.ts';
