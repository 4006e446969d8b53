/** The columns of the inbox. They are made when the layout changes and filled in place, so that a redraw takes nothing typed away. */
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { leaveReader } from '../reader/open.ts';
import { inbox } from '../state.ts';

export type Layout = 'flat' | 'buckets' | 'files' | 'replies';

export const byId = <Kind extends HTMLElement = HTMLElement>(id: string): Kind | null => document.getElementById(id) as Kind | null;

export function layoutOfView(): Layout {
  if (inbox._inboxSearchQ || inbox._inboxBox === 'inbox') return 'flat';
  return inbox._inboxBox === 'files' || inbox._inboxBox === 'replies' ? inbox._inboxBox : 'buckets';
}

const nothingOpen = (): Html => html`<p class="inb-idle">${icon('mailopen', 28)}Choose a conversation to read it.</p>`;

const layouts: Record<Layout, { id: string; columns(): Html }> = {
  flat: {
    id: 'inboxFlat',
    columns:
      () => html`<section class="inb-list wide" aria-label="Messages"><div id="inbFlatHead"></div><div id="inbInboxListCol"></div></section>
      <section class="inb-read" aria-label="Message"><div id="inbBarSlot" class="inb-bar"></div><div id="inboxMsgPane" class="inb-pane">${nothingOpen()}</div></section>
      <section class="inb-rail" aria-label="About this message"><div id="inbInboxRailCol" class="inb-pane"></div></section>`,
  },
  buckets: {
    id: 'inboxBuckets',
    columns:
      () => html`<section class="inb-list" aria-label="Mail by account"><div id="inbBucketHead" class="mhead"></div><div id="inbBucketCol"></div></section>
      <section class="inb-cards" aria-label="Messages"><div id="inbMsgHead"></div><div id="inbMsgListCol"></div></section>
      <section id="inboxThread" class="inb-read" aria-label="Conversation">
        <section id="zvToFile" aria-label="To file" hidden></section>
        <div id="inbConvCol" class="inb-pane"><div id="inbAcctBar"><div id="inbBarSlot" class="inb-bar"></div></div><aside id="zvNewPeople" aria-label="New people" hidden></aside><div id="inbReadPane" class="inb-pane">${nothingOpen()}</div></div>
      </section>
      <section id="inbWorkColWrap" class="inb-rail" aria-label="About this account"><div id="inbAcctHdr"></div><div id="inbThrListCol"></div><div id="inbWorkCol"></div></section>`,
  },
  replies: {
    id: 'zvRL',
    columns: () =>
      html`<section id="zvRLList" class="rl-col rl-list inb-list wide" aria-label="Replies"></section><section id="zvRLRead" class="rl-col rl-read" aria-label="Reply"></section>`,
  },
  files: {
    id: 'inboxFilesView',
    columns: () => html`<section class="inb-read" aria-label="Files">
      <button type="button" id="zvFilesBack" class="text-link" onclick="${call('_zvFilesBackGo')}" hidden></button><div id="inboxFiles"></div>
    </section>`,
  },
};

/** Without a conversation, the bar over an account's mail still refreshes and syncs. */
function emptyBar(): void {
  const slot = byId('inbBarSlot');
  inbox._inboxBarLast = null;
  // This notes what it draws, so that a change of its style draws it anew.
  if (slot) slot.innerHTML = layoutOfView() === 'buckets' ? on._inboxActionBarHtml('', '').text : '';
}

/** Empties the reading pane and what stands beside it, once their message has left the list. */
export function closeReader(): void {
  Object.assign(inbox, { _inboxOpenMsgObj: null, _inboxOpenMsgId: '', _inboxCurThreadHash: '', _inboxBarLast: null });
  byId('inbInboxRailCol')?.replaceChildren();
  emptyBar();
  const pane = byId('inboxMsgPane') ?? byId('inbReadPane');
  leaveReader();
  if (pane) pane.innerHTML = nothingOpen().text;
}

/** Puts a layout's empty columns in place; false when they stand there already. The composer's column outlives them all. */
export function showLayout(panel: HTMLElement, layout: Layout): boolean {
  if (!panel.querySelector('.mail')) {
    panel.innerHTML = html`<div id="inboxMount">
      <h1 class="unseen">Inbox</h1>
      <nav id="zvInbSide" aria-label="Mail" hidden></nav>
      <div id="inbTopBar" class="views"></div>
      <div id="inbTrouble" role="status" hidden></div>
      <div id="inbElsewhere"></div>
      <div class="mail"><section id="inbComposeCol" hidden></section></div>
      <section id="zvInbStrip" aria-label="Account" hidden></section>
    </div>`.text;
  }
  const columns = panel.querySelector('.mail')!;
  const { id } = layouts[layout];
  if (columns.id === id) return false;
  closeReader();
  columns.id = id;
  for (const column of columns.querySelectorAll(':scope > :not(:last-child)')) column.remove();
  columns.insertAdjacentHTML('afterbegin', layouts[layout].columns().text);
  emptyBar();
  return true;
}

const fitted = `inbBucketCol inbMsgListCol inboxMsgPane inbInboxListCol inbInboxRailCol inbThrListCol inbReadPane inbConvCol inbComposeCol
  inbWorkColWrap inbWorkCol zvFilesSplit`.split(/\s+/);

/** Lets each column run from where it starts to just above the footer, or the account strip that stands over it. Measured, since a window of its own has no top bar. */
export function _inboxFitHeight(): void {
  const foot = Math.round(document.querySelector('footer.foot')?.getBoundingClientRect().height ?? 0);
  const strip = Math.round(byId('zvInbStrip')?.getBoundingClientRect().height ?? 0);
  const shown = fitted.flatMap((id) => byId(id) ?? []).filter((column) => column.checkVisibility());
  const tops = shown.map((column) => column.getBoundingClientRect().top);
  shown.forEach((column, at) => {
    const top = tops[at] ?? 0;
    if (top <= 0) return;
    const height = `${Math.round(Math.max(200, innerHeight - foot - strip - top - 8) / column.currentCSSZoom)}px`;
    column.style.maxHeight = height;
    if (column.id === 'zvFilesSplit') column.style.height = height;
  });
}
