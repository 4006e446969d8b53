import './index.ts';
import { addToContextMenu } from '#core/page/context-menu.ts';
import { standsOnFloor } from '#core/page/floor.ts';
import { expose } from '#core/page/handlers.ts';
import { hearOfLeft, leaveUnsaved, saveAtOnce, tellOfLeftDraft } from './compose/drafts.ts';
import { closeIfDrawnOver } from './compose/close.ts';
import { composeFromLink } from './compose/ways-in.ts';
import './composer.css';
import { cleanDrop, cleanPaste } from './editor/commands.ts';
import { joinPlainly, leaveSignature } from './editor/dom.ts';
import { takePictures } from './editor/pictures.ts';
import * as handlers from './handlers.ts';
import { offerAsList } from './lists/saved-lists.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

addToContextMenu(offerAsList);
standsOnFloor('composer', 'body > #inbComposeOverlay:not([hidden]), .mail > #inbComposeCol:not([hidden])');
standsOnFloor('reply', '#panel-inbox.active .zvMsgvBox:not([hidden])');
// An email that waits to be filed has no conversations beside it.
standsOnFloor('reply-by-logos', ':root:not(.zvTF-read) #panel-inbox.active .inb-list.by-logos ~ * .zvMsgvBox:not([hidden])');
document.addEventListener('click', composeFromLink, true);
// Pictures first: what they take, the cleaner and the list of attachments leave alone.
document.addEventListener('paste', takePictures, true);
document.addEventListener('drop', takePictures, true);
document.addEventListener('paste', cleanPaste);
document.addEventListener('beforeinput', cleanDrop);
document.addEventListener('beforeinput', ({ inputType }) => inputType.startsWith('insert') && leaveSignature());
document.addEventListener('input', joinPlainly, true);
document.addEventListener('inbox-opened', closeIfDrawnOver);

addEventListener('blur', saveAtOnce);
addEventListener('pagehide', leaveUnsaved);
addEventListener('storage', hearOfLeft);
void tellOfLeftDraft();
