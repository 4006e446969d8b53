import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { Refused } from '#core/shared/route.ts';
import { type RepliesWaiting, replyTriage } from '../../shared/reply-triage.ts';

/** The replies that wait, of the side that the window shows. */
export function _replyTriageFetch(): Promise<RepliesWaiting | Refused> {
  return ask(replyTriage, { mode: on._zvUiMode?.() });
}
