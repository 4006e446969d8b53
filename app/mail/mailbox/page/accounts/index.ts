import { expose } from '#core/page/handlers.ts';
import * as mailbox from './mailbox.ts';
import * as outlook from './outlook.ts';
import * as provider from './provider.ts';

type Own = typeof mailbox & typeof outlook & typeof provider;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [mailbox, outlook, provider]) expose(handlers);

export { openAccounts } from './open.ts';
