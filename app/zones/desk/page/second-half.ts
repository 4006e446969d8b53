import { askBeforeDelete } from '#core/page/before-delete.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import { openConnectedZonesApart } from './connected.ts';
import * as handlers from './handlers.ts';
import { inNumbers } from './home/home.ts';
import { offerToUnpublish } from './list/actions.ts';
import './desk.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
askBeforeDelete(offerToUnpublish);
wrap('_zvChatSnapshot', 'shares', (before) => (page) => (page === 'shared-accounts' ? inNumbers() : before(page)));
void openConnectedZonesApart();
