import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import './brief.css';
import * as handlers from './handlers.ts';
import { openBrief } from './morning/brief.ts';
import './skin/skin.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
panel({
  key: 'brief',
  label: 'Morning brief',
  icon: 'sun',
  open: openBrief,
  tables: ['activity', 'opportunity', 'lead'],
  refresh: handlers._briefRenderPage,
});
