import { expose } from '#core/page/handlers.ts';
import * as fields from '../fields/handlers.ts';
import * as types from './screen-handlers.ts';
import './types.css';

type Own = typeof fields & typeof types;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [types, fields]) expose(handlers);

export { editType, openEditor } from './editor.ts';
export { enablePresets } from './enable-presets.ts';
export { openTypes } from './views.ts';
