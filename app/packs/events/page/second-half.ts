import { expose, on } from '#core/page/handlers.ts';
import { askBeforeDelete } from '#core/page/before-delete.ts';
import { redirectChanges } from '#core/page/meant-for.ts';
import './card/figures.ts';
import './card/page-card.ts';
import { offerToTell } from './card/deleting.ts';
import { offerNext } from './card/next-event.ts';
import './card/of-person.ts';
import './card/people.ts';
import './card/preview.ts';
import './card/registered.ts';
import './prospects/section.ts';
import './events.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
askBeforeDelete(offerToTell);
redirectChanges(offerNext);
on._zvsAction('event', async () => (await import('./start/index.ts')).openEv());
