import { call } from './handlers.ts';
import type { Html } from './html.ts';
import { empty, tryAgain } from './kit/waiting.ts';
import type {} from './ground.ts';

/** What a card shows when its data could not be read: `what` begins the sentence, such as "Contacts". */
export const unread = (what: string, section: string): Html => unreadFor(`${what} could not be read.`, section);

/** The same with a sentence that says why. */
export function unreadFor(text: string, section: string): Html {
  return empty({ text, action: tryAgain(call('_zvCardRefresh', [section])), alert: true });
}
