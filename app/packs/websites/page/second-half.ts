import { expose, on } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import { joinHome } from './home-card.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
on._packPage('website', { key: 'website', label: 'Website', icon: 'monitor', open: handlers._wsShow });
joinHome();
