import { expose } from '#core/page/handlers.ts';
import './details/section.ts';
import * as handlers from './handlers.ts';
import './life.css';
import { watchNotices } from './money/notices.ts';
import './money/section.ts';
import './places/section.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
watchNotices();
