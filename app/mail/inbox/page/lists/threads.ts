/** The conversations of the open bucket, above its people, documents and tasks. */
import { _zvDragGuardEnd, _zvDragGuardStart } from '#core/page/drag-guard.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { ignorePresses } from '#core/page/pushed-rows.ts';
import { nobodyAnswers } from '#mail/mailbox/shared/no-answer.ts';
import { replyPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _mailGroupThreads, type Thread } from '../../shared/turns/threads.ts';
import { _inboxThreadData, messagesOf, registerThread, threadIds } from '../conversation/context.ts';
import { partyLabel } from '../conversation/identity.ts';
import { inbox } from '../state.ts';
import { barButton, viewSwitch } from './flat-head.ts';
import { _inboxFitHeight, byId, closeReader } from './frame.ts';
import { _inboxFmtDT } from './loaded.ts';
import { rowClasses, unreadWord } from './message-row.ts';
import { listSection } from './sections.ts';
import { showCount } from './selection.ts';

const heightKey = 'zovira_inb_thrlist_h';
const withinLimits = (height: number): number => Math.min(900, Math.max(160, Math.round(height)));

/** The messages that each row stands for. The reader may add those of other buckets to a thread's context. */
const rowMessages = new Map<string, InboxMessage[]>();
/** The row of the open conversation before the list was last drawn. */
let openRowBefore: string | undefined;

/** Told by its messages: a conversation's hash changes with them, and the reader's may hold more than the row. */
function openRow(): string | undefined {
  const open = new Set(messagesOf(inbox._inboxCurThreadHash).map(({ id }) => id));
  return [...rowMessages].find(([, msgs]) => msgs.some(({ id }) => open.has(id)))?.[0];
}

/** Who archives what came in has done with the conversation: their own answers were never in the inbox. */
function isArchivedWhole(msgs: readonly InboxMessage[]): boolean {
  const received = msgs.filter(({ dir }) => dir === 'in');
  return (received.length ? received : msgs).every(({ archived }) => archived);
}

/** Of a conversation that only holds what the user wrote: an answer to a mail that was deleted asks for none. */
const asksForAnswer = (msgs: readonly InboxMessage[]): boolean => !msgs.every(nobodyAnswers) && !replyPrefix.test(msgs[0]?.subject ?? '');

const tickedHashes = (): string[] => [...document.querySelectorAll<HTMLInputElement>('[data-thrsel]:checked')].map(({ value }) => value);

function threadRow(thread: Thread<InboxMessage>, hash: string, ticked: boolean): Html {
  const { title, msgs, latest } = thread;
  const isArchived = isArchivedWhole(msgs);
  const isUnread = msgs.some(({ unread }) => unread);
  const face = {
    id: `throw_${hash}`,
    class: `${rowClasses({ new: isUnread })} zv-swipe-fg`,
    'data-thread': hash,
    onclick: call('_inboxThreadRowClick', event, hash),
  };
  const act = isArchived
    ? ({ label: 'Back to inbox', icon: 'inbox', press: call('_inboxArchiveIds', thread.ids, false) } as const)
    : ({
        label: 'Archive this conversation — every message moves to Archived',
        icon: 'check',
        press: call('_inboxArchiveThread', hash),
      } as const);
  return html`<div class="zv-swipe" role="listitem" data-swipe-kind="${isArchived ? 'inbox_archived' : 'inbox_thread'}" data-swipe-id="${hash}"><div${attributes(face)}>
    <input type="checkbox" class="chk"${attributes({ 'data-thrsel': hash, value: hash, checked: ticked, 'aria-label': `Select ${title}` })} />
    <span class="two">
      <span>${unreadWord(isUnread)}<span class="cut" role="button" tabindex="0">${title}</span><span class="inb-n">${msgs.length}</span></span>
      <span><span class="cut">${partyLabel(latest)}</span><span class="num">${_inboxFmtDT(latest.at)}</span></span>
    </span>
    <span class="inb-acts">${iconButton({ ...act, small: true, more: { class: 'btn icon small zvRowArch' } })}</span>
  </div></div>`;
}

export function _inboxThreadRowClick(press: Event, hash: string): void {
  if (!(press.target as Element).closest('input, button')) on._inboxOpenThread(hash);
}

function selectionBar(): Html {
  const act = (kind: 'archive' | 'delete' | 'flag'): ReturnType<typeof call> => call('_inboxThrBulk', kind, event);
  return html`<div id="inbThrSelBar" class="inb-selbar" style="display:none" role="toolbar" aria-label="Selected conversations">
    <b id="inbThrSelN" role="status"></b>${button({ label: 'All', small: true, press: call('_zvSelSet', 'data-thrsel', true) })}
    ${button({ label: 'None', small: true, press: call('_zvSelSet', 'data-thrsel', false) })}<span class="grow"></span>
    ${barButton('Flag', 'flag', act('flag'))}${barButton('Archive', 'archive', act('archive'))}${barButton('Delete', 'trash', act('delete'))}
  </div>`;
}

/** Draws the open bucket's conversations; `more` stands below them. The place in the list and its ticks stay. */
export function _inboxRenderThreads(more: Html = html``): void {
  const column = byId('inbThrListCol');
  if (!column) return;
  const ticked = new Set(_inboxThrSelMsgIds());
  const scrolled = byId('inbThrListScroll')?.scrollTop ?? 0;
  const parts = Object.groupBy(_mailGroupThreads(inbox._inboxThreadMsgs), ({ msgs }) => {
    if (isArchivedWhole(msgs)) return 'archived';
    if (!msgs.every(({ dir }) => dir === 'out')) return 'open';
    return asksForAnswer(msgs) ? 'oneWay' : 'sent';
  });
  openRowBefore = openRow();
  const pointed = column.querySelector<HTMLElement>('[data-thread]:is(:hover, .leaving)')?.dataset['thread'];
  const before = [...rowMessages.keys()];
  rowMessages.clear();
  const draw = (threads: Thread<InboxMessage>[] = []): { hashes: string[]; rows: Html[] } => {
    const hashes = threads.map(registerThread);
    threads.forEach(({ msgs }, at) => rowMessages.set(hashes[at]!, msgs));
    return {
      hashes,
      rows: threads.map((thread, at) =>
        threadRow(
          thread,
          hashes[at]!,
          thread.ids.some((id) => ticked.has(id)),
        ),
      ),
    };
  };
  const [open, oneWay, sent, archived] = [draw(parts.open), draw(parts.oneWay), draw(parts.sent), draw(parts.archived)];
  const nothingAbove = !open.rows.length && !oneWay.rows.length;
  inbox._inboxThreadOrder = open.hashes;
  inbox._inboxOneWayOrder = [...oneWay.hashes, ...sent.hashes];
  column.innerHTML = html`<div class="inb-chips">${viewSwitch()}${selectionBar()}</div>
    <div id="inbThrListScroll" style="max-height:${withinLimits(Number(kept(heightKey)) || 220)}px">
      ${open.rows.length > 0 && html`<div role="list">${open.rows}</div>`}
      ${oneWay.rows.length > 0 && listSection({ key: 'throne', title: 'Sent, no answer yet', rows: oneWay.rows, open: true })}
      ${sent.rows.length > 0 && listSection({ key: 'thrsent', title: 'Sent', rows: sent.rows, open: nothingAbove })}
      ${archived.rows.length > 0 && listSection({ key: 'thrarch', title: 'Archived', rows: archived.rows, open: nothingAbove && !sent.rows.length })}${more}
    </div>
    <div class="inb-handle" title="Drag to change the height of the list" onmousedown="${call('_inboxThrListResize', event)}"></div>`.text;
  byId('inbThrListScroll')!.scrollTop = scrolled;
  const hasMoved = pointed && [...rowMessages.keys()].indexOf(pointed) !== before.indexOf(pointed);
  if (hasMoved) ignorePresses(column, rowMessages.size < before.length);
  paintThreads();
  _inboxThrToggleSel();
  _inboxOpenFirstThread();
  on._zvInbAScreens.run();
}

/** Shows on the rows which conversation is open and which are unread. */
export function paintThreads(): void {
  const open = openRow();
  for (const [hash, msgs] of rowMessages) {
    const { classList } = byId(`throw_${hash}`) ?? {};
    classList?.toggle('on', hash === open);
    classList?.toggle(
      'new',
      msgs.some(({ unread }) => unread),
    );
  }
}

/** After a draw: the conversation that was open, else the newest. One that is on screen as it is stays, with what is typed under it. */
export function _inboxOpenFirstThread(): void {
  const same = openRow();
  const hash = same ?? inbox._inboxThreadOrder[0] ?? inbox._inboxOneWayOrder[0] ?? [...rowMessages.keys()][0];
  if (!hash) return closeReader();
  if (same && same === openRowBefore) return;
  on._inboxOpenThread(hash);
  if (same) byId(`throw_${hash}`)?.scrollIntoView({ block: 'center' });
}

export function _inboxThrToggleSel(): void {
  showCount(byId('inbThrSelBar'), 'inbThrSelN', tickedHashes().length);
}

export function _inboxThrSelMsgIds(): string[] {
  return tickedHashes().flatMap((hash) => (rowMessages.get(hash) ?? messagesOf(hash)).map(({ id }) => id));
}

/** What a right-click on a conversation acts on: all that are ticked when it is one of several, else it alone. */
export function _inboxThrCtxIds(hash: string): string[] {
  const ticked = tickedHashes();
  const context = _inboxThreadData[hash];
  if (ticked.length > 1 && ticked.includes(hash)) return _inboxThrSelMsgIds();
  return context ? threadIds(context) : [];
}

/** Trades the height of the list against what stands below it. */
export function _inboxThrListResize(press: MouseEvent): void {
  press.preventDefault();
  const list = byId('inbThrListScroll');
  if (!list) return;
  const start = list.offsetHeight;
  const frames = _zvDragGuardStart('row-resize');
  const over = new AbortController();
  const { signal } = over;
  const move = ({ clientY }: MouseEvent): void => {
    list.style.maxHeight = `${withinLimits(start + (clientY - press.clientY) / list.currentCSSZoom)}px`;
    _inboxFitHeight();
  };
  const stop = (): void => {
    over.abort();
    _zvDragGuardEnd(frames);
    keep(heightKey, String(Math.round(list.offsetHeight)));
  };
  addEventListener('mousemove', move, { signal });
  addEventListener('mouseup', stop, { signal });
  addEventListener('blur', stop, { signal });
}

document.addEventListener('keydown', (press) => {
  const title = press.target as HTMLElement;
  if ((press.key !== 'Enter' && press.key !== ' ') || !title.matches?.('[data-thread] [role=button]')) return;
  press.preventDefault();
  title.click();
});
