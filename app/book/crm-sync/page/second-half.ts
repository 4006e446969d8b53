import { expose, wrap } from '#core/page/handlers.ts';
import { showReach } from './reach-notice.ts';
import * as wizard from './wizard.ts';

type Own = typeof wizard;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(wizard);
wrap('onEvent', 'crm-sync', (before) => (event) => {
  before(event);
  if (event.type === 'crm_reach') showReach(event);
});
