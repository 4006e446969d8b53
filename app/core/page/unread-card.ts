import { call } from './handlers.ts';
import type { Html } from './html.ts';
import { empty, tryAgain } from './kit/waiting.ts';
import type {} from './ground.ts';

/** What a card shows when its data could not be read: `what` begins the sentence, such as "Contacts". */
export function unread(what: string, section: string): Html {
  return empty({ text: `${what} could not be read.`, action: tryAgain(call('_zvCardRefresh', [section])), alert: true });
}
