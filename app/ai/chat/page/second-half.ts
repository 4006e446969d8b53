import './index.ts';
import { expose } from '#core/page/handlers.ts';
import * as assistant from './assistant/handlers.ts';
import * as quickActions from './quick-actions/edit.ts';
import * as automations from './views/automations.ts';
import * as dialogs from './views/dialogs.ts';
import * as messages from './views/messages.ts';
import * as pageFit from './views/page-fit.ts';

type Own = typeof assistant & typeof automations & typeof dialogs & typeof messages & typeof pageFit & typeof quickActions;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ ...assistant, ...automations, ...dialogs, ...messages, ...pageFit, ...quickActions });
