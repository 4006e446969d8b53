import './index.ts';
import { expose } from '#core/page/handlers.ts';
import { _INTRO_COPY } from './intro-copy.ts';
import { pageIntros } from './page-intros.ts';
import * as handlers from './support/handlers.ts';
import './support/support.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

// A record type may have introduced its page already, by its own name and description.
for (const [key, { t, b, p }] of Object.entries(pageIntros)) {
  const own = _INTRO_COPY[key];
  _INTRO_COPY[key] = { t: own?.t || t, b: own?.b || b, p };
}
