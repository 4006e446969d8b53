import { expose } from '#core/page/handlers.ts';
import * as drafts from './drafts.ts';
import * as gmail from './gmail.ts';
import * as mailbox from './mailbox.ts';
import * as outlook from './outlook.ts';
import * as partners from './partners.ts';
import * as provider from './provider.ts';

type Own = typeof drafts & typeof gmail & typeof partners & typeof mailbox & typeof outlook & typeof provider;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [drafts, gmail, mailbox, outlook, partners, provider]) expose(handlers);

export { openAccounts } from './open.ts';
