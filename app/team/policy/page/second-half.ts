import { expose, wrap } from '#core/page/handlers.ts';
import * as lost from './lost/controls.ts';
import { tellNewProvider } from './new-provider.ts';

type Own = typeof lost;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(lost);

wrap('onEvent', 'a new sign-in of the organization', (before) => (event) => {
  if (event.type === 'config_changed') void tellNewProvider();
  before(event);
});
void tellNewProvider();
