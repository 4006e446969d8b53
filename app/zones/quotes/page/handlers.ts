import { loader } from '#core/page/handlers.ts';
import { silence } from './alerts.ts';

const walk = loader(() => import('./walk/index.ts'));

/** Leads the seller from a reader's pricing request to an answer on the reader's page. */
export async function _quoteWizard(roomId: string, at: string = ''): Promise<void> {
  silence(roomId, at);
  await (await walk()).open(roomId, at);
}

export { _quoteFold, _quotePrice, _quoteRowHtml } from './row.ts';
export { _zvQuoteOpen } from './alerts.ts';
