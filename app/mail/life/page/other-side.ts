import { call, on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';

/** For a page whose mail came only to the other side's mailboxes. The inbox tells which these are, and puts them on both. */
export function onOtherSide(): Html {
  const side = on._zvUiMode() === 'life' ? 'work' : 'personal';
  return empty({
    text: `What is known here came to a mailbox that counts as ${side}. “Inbox filter” in the inbox shows it on both sides.`,
    action: button({ label: 'Open the inbox', small: true, press: call('goPanel', 'inbox') }),
  });
}
