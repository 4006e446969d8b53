/** Opening a bucket: its mail is loaded, and drawn as conversations or as single messages. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, tryAgain, waitingRows } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { listMessages } from '../../shared/routes.ts';
import { timeOf } from '../../shared/turns/threads.ts';
import { _modeAcctCsv } from '../mailboxes/sides.ts';
import { comesSoon } from '../reader/open.ts';
import { inbox } from '../state.ts';
import { cardList, drawCards } from './cards.ts';
import { _inboxFitHeight, byId, closeReader } from './frame.ts';
import { refreshed, takeIdentities } from './loaded.ts';
import { pickFrom } from './selection.ts';
import { _inboxRenderThreads } from './threads.ts';

/** The conversations that a bucket opens with, and that each "Show older" adds. */
const step = 150;
let limit = step;
let loads = 0;
/** What stands in the columns: a bucket in one of its views, or a failure. */
let drawn = '';
/** The name over the work column. */
let headName = '';

/** While another account's mail is on its way, nothing of the old one can be pressed: it would go to the new account. */
function hold(isHeld: boolean): void {
  for (const id of ['inboxThread', 'inbWorkColWrap']) byId(id)?.toggleAttribute('inert', isHeld);
}

function emptyColumns(): void {
  for (const id of ['inbMsgHead', 'inbMsgListCol', 'inbAcctHdr', 'inbThrListCol', 'inbWorkCol']) byId(id)?.replaceChildren();
  closeReader();
}

/** Another account's mail takes long: what was open goes, and its place says that something comes. */
function showWaiting(): void {
  emptyColumns();
  drawn = '';
  const pane = byId('inbReadPane');
  if (pane) pane.innerHTML = waitingRows({ rows: 5 }).text;
}

export function closeBucket(): void {
  hold(false);
  if (!drawn && !inbox._inboxCurKey) return;
  loads += 1;
  drawn = '';
  Object.assign(inbox, { _inboxCurKey: '', _inboxCurName: '', _inboxThreadMsgs: [], _inboxThreadOrder: [], _inboxOneWayOrder: [] });
  if (!byId('inboxBuckets')) return;
  pickFrom(undefined);
  emptyColumns();
  on._zvInbAScreens.run();
}

function olderHtml(left: number): Html {
  const action = button({ label: 'Show older', small: true, press: call('_inboxLoadOlder') });
  return left > 0 ? empty({ text: `${left.toLocaleString('en')} more`, action }) : html``;
}

export async function _inboxLoadOlder(): Promise<void> {
  limit += step;
  await on._inboxLoadThread(inbox._inboxCurKey);
}

/** Opens a bucket's mail, or reads the open one again and keeps the user's place. */
export async function _inboxLoadThread(key: string): Promise<void> {
  const load = ++loads;
  const isOther = key !== inbox._inboxCurKey;
  if (isOther) {
    limit = step;
    hold(true);
  }
  inbox._inboxCurKey = key;
  inbox._inboxCurName = inbox._inboxBuckets.find((bucket) => bucket.key === key)?.name ?? '';
  const by = inbox._inboxBox === 'people' ? 'people' : undefined;
  const loading = ask(listMessages, { companyId: key, by, acct: _modeAcctCsv(), lite: 1, threads: 1, limit });
  if (isOther && !(await comesSoon(loading)) && load === loads) showWaiting();
  const answer = await loading;
  const pane = byId('inbReadPane');
  if (load !== loads || !pane) return;
  hold(false);
  const isCards = inbox._inboxView === 'messages';
  const isSame = drawn === `${key} ${inbox._inboxView}`;
  if (!answer.ok && isSame)
    return void showToast({ id: 'inbox-list', kind: 'error', title: 'The list could not be read', msg: answer.error });
  if (!isSame) {
    emptyColumns();
    pickFrom(isCards ? cardList : undefined);
  }
  drawn = answer.ok ? `${key} ${inbox._inboxView}` : 'failure';
  if (!answer.ok)
    return void (pane.innerHTML = empty({ text: answer.error, action: tryAgain(call('_inboxLoadThread', key)), alert: true }).text);
  takeIdentities(answer);
  inbox._inboxThreadMsgs = refreshed(answer.messages, inbox._inboxThreadMsgs).sort((a, b) => timeOf(b.at) - timeOf(a.at));
  const isRenamed = isSame && headName !== inbox._inboxCurName;
  headName = inbox._inboxCurName;
  if (!isSame || isRenamed) on._inboxWorkColFill(key);
  const older = olderHtml(answer.total - answer.rows.length);
  if (isCards) drawCards(older);
  else _inboxRenderThreads(older);
  // The head of the open conversation names its account, too.
  if (isRenamed && inbox._inboxOpenMsgObj) void on._inboxBubbleRepaint();
  // A person's mail may have been filed under another account, which then stands beside it.
  else if (isSame && by && inbox._inboxOpenMsgObj) on._inboxRefreshRail(inbox._inboxOpenMsgObj);
  _inboxFitHeight();
}
