import { standsOnFloor } from '#core/page/floor.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import { awaitsName, lineOfBox } from './box/hint.ts';
import { paintHello } from './box/signal.ts';
import * as handlers from './handlers.ts';
import { followHome } from './home/home.ts';
import { isShown, listenAgain, show } from './stage/stage.ts';
import { ST } from './stage/state.ts';
import { joinDashboard } from './blocks/slot.ts';
import './box/noted.ts';
import { followDay } from './views/day.ts';
import './views/list.ts';
import './views/records.ts';
import { followTasks } from './work/tasks.ts';
import './start.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
joinDashboard();
standsOnFloor('start', '.panel.active #zvStartBar:not([hidden])');

/** Whether what is typed is a request to the start page, and not for a colleague or the help. Its tiles stand on the classic dashboard, too. */
function listens(): boolean {
  if (awaitsName()) return true;
  const isOurs = document.querySelector('#zvsInHost #dashInput') !== null;
  return isOurs && isShown() && !on._zvChatThread && (on._ZV_DOCK.view ?? 'chat') === 'chat';
}

wrap('_dashSend', 'start', (before) => {
  ST.raw = before;
  return async () => {
    await (listens() ? on._zvsSend() : before());
  };
});
wrap('_zvChatSetInputMode', 'start', (before) => () => {
  before();
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (box && listens()) box.placeholder = lineOfBox();
});
// Where no chat box stands under the view, the chat is behind its launcher, as on any other page.
wrap('_zvChatHomeShowing', 'start', (before) => () => before() && !(ST.barOff && isShown()));
wrap('_footerLogoSignal', 'start', (before) => () => {
  before();
  paintHello();
});
// Pressed on the menu while one of its views is up, the page leads to its first one.
wrap('_navActivate', 'start', (before) => (item) => {
  if (item.id === 'summary' && isShown() && ST.cur && ST.cur.view !== 'home') on._zvsHome();
  else before(item);
});
wrap('_zvDataApply', 'start', (before) => (changed) => {
  before(changed);
  followHome(changed);
  void followDay(changed);
  void followTasks(changed);
});
// Messages, a colleague's conversation and the help show where the assistant's answers do.
function showTalk(): void {
  const isHere = isShown() && !on._ZV_CHAT.open && ST.cur?.view !== 'ai';
  if (isHere && (on._zvChatThread || (on._ZV_DOCK.view ?? 'chat') !== 'chat')) show({ view: 'ai' });
}
wrap('_zvDockShow', 'start', (before) => (view) => {
  before(view);
  showTalk();
});
wrap('_zvChatOpenThread', 'start', (before) => async (...given) => {
  await before(...given);
  showTalk();
});
wrap('_zvChatClose', 'start', (before) => () => {
  before();
  listenAgain();
});
// What the assistant found opens as everything on the stage does.
const inConversation = (): boolean => ST.cur?.view === 'ai' && isShown();
wrap('_dashOpenSearchHit', 'start', (before) => async (hit) => {
  if (inConversation()) on._zvsRec(hit.entityType, hit.id);
  else await before(hit);
});
wrap('_openCmdRecord', 'start', (before) => async (pressed) => {
  const { recId, recType = 'contact' } = pressed.dataset;
  if (recId && inConversation() && pressed.closest('#zvsAiBox')) on._zvsRec(recType, recId);
  else await before(pressed);
});
