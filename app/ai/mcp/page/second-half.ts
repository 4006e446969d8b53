import { expose, on } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './mcp.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

/** A menu that the user arranged before there was this page gets its entry. */
const items = on._navItems ?? [];
if (items.length && !items.some(({ id }) => id === 'connections')) {
  const place = items.findIndex(({ id }) => id === 'privacy') + 1 || items.length;
  items.splice(place, 0, { id: 'connections', label: 'Connections', icon: 'link', bar: 'footer' });
  on.applyNav();
}
