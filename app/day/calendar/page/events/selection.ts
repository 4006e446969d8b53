/** What the menu of the right button offers for a text that may tell of an event. */
import { type ContextItem, openContextMenu, type Pressed, selectionGroups } from '#core/page/context-menu.ts';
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
    { group: selectionGroups.file, order: 5, label: 'Save selection as event', icon: 'calendar', run: () => on._evtCtxSave() },
    { group: selectionGroups.file, order: 6, label: 'Add selection to calendar', icon: 'calendarday', run: () => on._evtCtxCal() },
  ];
}

/**
 * Offers the menu for what is marked or pressed in a mail's frame; `around` holds the frame itself, and the picture or link
 * that was pressed. False when there is nothing to offer.
 */
export function _evtCtxFromSelection(
  selection: Selection | string | null,
  x: number,
  y: number,
  messageId: string = '',
  around: Partial<Pressed> = {},
): boolean {
  const text = String(selection ?? '');
  if (text.trim().length < shortest && !around.picture && !around.link) return false;
  frameMail = messageId;
  try {
    return openContextMenu({ clientX: x, clientY: y }, { target: document.body, ...around, selection: text });
  } finally {
    frameMail = undefined;
  }
}
