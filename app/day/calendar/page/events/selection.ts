/** What the menu of the right button offers for a text that may tell of an event. */
import { type ContextItem, openContextMenu, type Pressed } from '#core/page/context-menu.ts';
import { on } from '#core/page/handlers.ts';

const shortest = 8;
const mailPanes = '#inbReadPane, #inboxMsgPane, #ddOrigBody';

/** The message that the text was marked in; empty for any other place. */
export let _evtCtxSrcId = '';
/** Set while a mail's frame, whose presses the page never sees, opens the menu. */
let frameMail: string | undefined;

export const selected = (): { text: string; sourceEmailId: string } => ({ text: on._evtCtxSelText, sourceEmailId: _evtCtxSrcId });

export function offerEvents({ selection, target }: Pressed): ContextItem[] {
  if (selection.trim().length < shortest) return [];
  _evtCtxSrcId = frameMail ?? (target.closest(mailPanes) ? on._inboxOpenMsgId : '');
  return [
    { group: 1, order: 5, label: 'Save selection as event', icon: 'calendar', run: () => on._evtCtxSave() },
    { group: 1, order: 6, label: 'Add selection to calendar', icon: 'calendarday', run: () => on._evtCtxCal() },
  ];
}

/** Offers the menu for a text that is marked in a mail's frame; false when that is too short. */
export function _evtCtxFromSelection(selection: Selection | string | null, x: number, y: number, messageId = ''): boolean {
  const text = String(selection ?? '');
  if (text.trim().length < shortest) return false;
  frameMail = messageId;
  try {
    return openContextMenu({ clientX: x, clientY: y }, { target: document.body, selection: text });
  } finally {
    frameMail = undefined;
  }
}
