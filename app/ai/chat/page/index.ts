import { standsOnFloor } from '#core/page/floor.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import { followPages, touches } from '#core/page/panels.ts';
import * as handlers from './handlers.ts';
import './assistant/state.ts';
import './chat.css';
import './state.ts';
import { isInView } from './thread/messages.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
standsOnFloor('chat', '#zvChatDock');

/** A conversation that comes back into view is read from then on. */
function followView(): void {
  if (on._zvChatThread && isInView()) void on._zvChatThreadAgain();
}

/** The chat goes home when its home comes into view, and follows the user everywhere else. */
function followPage(): void {
  if (on._ZV_CHAT.open && !on.__zvDockOnly && on._zvChatHomeShowing()) on._zvChatClose();
  on._zvChatLauncherSync();
  on._zvChatCtxRender();
  followView();
}

function start(): void {
  if (on._zvSplitFrame || on._zvComposeFrame) return;
  followPages(followPage);
  document.addEventListener('visibilitychange', followView);
  on._zvChatStackSync();
  followPage();
  void on._zvChatInboxLoad();
  on._zvDockOnlyBoot();
}

wrap('_zvDataApply', 'chat', (before) => (changed) => {
  before(changed);
  if (on._ZV_DOCK.view === 'automations' && touches(changed, ['automation_pending'])) void on._zvDockRenderAutomations();
  if (!touches(changed, ['room_chat', 'chat_mark', 'shared_room', 'automation_pending'])) return;
  if (on._zvChatThread) void on._zvChatThreadAgain();
  else void on._zvChatInboxLoad();
});
addEventListener('DOMContentLoaded', start);
