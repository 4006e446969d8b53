import { expose } from '#core/page/handlers.ts';
import * as drafts from './drafts.ts';
import * as mailbox from './mailbox.ts';
import * as outlook from './outlook.ts';
import * as partners from './partners.ts';
import * as provider from './provider.ts';

type Own = typeof drafts & typeof partners & typeof mailbox & typeof outlook & typeof provider;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [drafts, mailbox, outlook, partners, provider]) expose(handlers);

export { openAccounts } from './open.ts';
