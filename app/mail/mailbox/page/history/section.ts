/** The mail card of a record: its threads or its single mails beside a reading pane, or what was sent beside what came. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, chip, empty, icon, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { trackingSummary, type TrackingSummary } from '#outreach/tracking/shared/tracking.ts';
import { roomOf } from '#team/sharing/shared/room-view.ts';
import { type HistoryMail, type RecordMail, recordMail } from '../../shared/record-mail.ts';
import { paneHtml, showMessage } from './reader.ts';
import { column, mailRow, roomMails, sharedColumns } from './rows.ts';
import { _ehEmailDir, _ehFlat, _ehLastEmails, _ehThreads, _ehView, choose, hold, photos, selectedMails, setView, views } from './state.ts';
import type { HistoryThread, View } from './state.ts';
import { _ehLoadThreadSummaries } from './summaries.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The record's latest mail; absent when it could not be read. */
    emails?: HistoryMail[];
    emailContactCount?: number;
    emailTotal?: number;
    mailPhotos?: RecordMail['photos'];
    /** What became of the tracked mail to its people. */
    trk?: TrackingSummary | undefined;
  }
}

/** Said below the list where the record has more mail than is listed. */
let cut = '';

/** The attributes of a row that selects this mail or its thread. */
function selecting(id: string): Record<string, unknown> {
  return { class: selectedMails()[0]?.id === id ? 'li can-press on' : 'li can-press', 'data-first': id };
}

function threadRow({ subject, msgs, lastAt, hasSeq }: HistoryThread): Html {
  const { id, contactName, contactEmail, direction } = msgs[0] as HistoryMail;
  const marks = [direction === 'outbound' && icon('reply', 'xs'), hasSeq && icon('steps', 'xs')];
  return row({
    title: html`<span class="cut">${contactName || contactEmail}</span>${msgs.length > 1 && html`<span class="muted">${msgs.length}</span>`}`,
    figure: nearDay(lastAt),
    detail: html`${marks}<span class="cut">${subject}</span>`,
    press: call('_ehOpen', id),
    more: selecting(id),
  });
}

function columns(): Html {
  const of = (label: string, way: 'in' | 'out', none: string): Html => {
    const mails = _ehFlat.filter((mail) => _ehEmailDir(mail) === way);
    return column(
      label,
      mails.length,
      lateRows(mails, (mail) => mailRow(mail, call('_openEmailDetail', mail.id))),
      none,
    );
  };
  return html`<div class="mail-columns">${of('Sent', 'out', 'Nothing sent yet.')}${of('Received', 'in', 'Nothing received yet.')}</div>`;
}

function viewerHtml(): Html {
  const older = cut && html`<p class="hint">${cut}</p>`;
  if (_ehView() === 'columns') return html`${columns()}${older}`;
  const list =
    _ehView() === 'thread'
      ? lateRows(_ehThreads, threadRow)
      : lateRows(_ehFlat, (mail) => mailRow(mail, call('_ehOpen', mail.id), selecting(mail.id)));
  const none = !selectedMails().length && empty({ text: 'Only notices and newsletters, which stand under Emails.' });
  return html`<div id="ehRow" class="mail-page"><div id="ehList" class="mail-list">${list}${none}${older}</div><div id="ehPane" class="mail-reader">${paneHtml()}</div></div>`;
}

function viewChips(): Html {
  return html`${Object.entries(views).map(([view, label]) => chip({ label, on: view === _ehView(), press: call('_ehSetView', view as View) }))}`;
}

function fillPane(): void {
  void showMessage(0);
  void _ehLoadThreadSummaries();
}

/** The card mostly stands on a page that doesn't show, and a message costs a request and a frame of its own. */
const looked = new IntersectionObserver((seen) => {
  if (!seen.some(({ isIntersecting }) => isIntersecting)) return;
  looked.disconnect();
  fillPane();
});

export const _EH_STACK_AT = 700;

/** In a narrow card the list stands above the pane. One that doesn't show counts as wide. */
export function _ehApplyLayout(): void {
  const both = document.getElementById('ehRow');
  both?.classList.toggle('stacked', both.clientWidth > 0 && both.clientWidth < _EH_STACK_AT);
}

let frame = 0;
const widths = new ResizeObserver(() => {
  // In the next frame, or the new layout would be told of without end.
  cancelAnimationFrame(frame);
  frame = requestAnimationFrame(_ehApplyLayout);
});

export function _ehWatchWidth(): void {
  const both = document.getElementById('ehRow');
  widths.disconnect();
  if (both) widths.observe(both);
  _ehApplyLayout();
}

function watchViewer(): void {
  const pane = document.getElementById('ehPane');
  looked.disconnect();
  if (pane) looked.observe(pane);
  _ehWatchWidth();
}

export function _ehRefresh(): void {
  const viewer = document.getElementById('ehViewer');
  if (viewer) viewer.innerHTML = viewerHtml().text;
  watchViewer();
}

/** Groups and draws the mails that are held anew. */
export function _ehViewerInit(): void {
  hold({ emails: _ehLastEmails, photos });
  _ehRefresh();
}

/** Reads the mail of the open record again. */
export async function loadCompanyEmailHistory(): Promise<void> {
  await on._zvCardRefresh(['email_history']);
}
export { loadCompanyEmailHistory as renderContactHistory };

export function _ehSetView(view: View): void {
  setView(view);
  const chips = document.getElementById('ehViews');
  if (chips) chips.innerHTML = viewChips().text;
  chips?.querySelector<HTMLElement>('.on')?.focus();
  _ehRefresh();
}

/** Reads a mail of the open record, or the thread that it stands in. */
export function _ehOpen(id: string): void {
  const pane = document.getElementById('ehPane');
  choose(id);
  if (!pane) return;
  for (const listed of document.querySelectorAll<HTMLElement>('#ehList [data-first]'))
    listed.classList.toggle('on', listed.dataset['first'] === selectedMails()[0]?.id);
  pane.innerHTML = paneHtml().text;
  pane.scrollTop = 0;
  fillPane();
}

/** Where there is no mail yet, the way to the first: somebody to write to, or a mail to them. */
function noMail(context: CardContext): Html {
  const { type, id, record, emailContactCount } = context;
  const isPerson = type === 'contact' || type === 'lead';
  const to = isPerson && firstText(record, 'email');
  const write = type === 'lead' ? call('_zvLeadEmail', id) : call('_mailCompose', { mode: 'new', to: to || '' });
  const add = type === 'company' && !emailContactCount && !on._isMirror(context) && call('_entityAddContact', type, id);
  return empty({
    text: isPerson ? 'No mail with them yet.' : 'No mail with these people yet.',
    ...(to && { action: button({ label: 'Write an email', small: true, press: write }) }),
    ...(add && { text: 'Nobody to write to yet.', action: button({ label: 'Add a contact', small: true, press: add }) }),
  });
}

registerSection({
  type: 'email_history',
  label: 'Mail',
  desc: 'The conversations with the people of the record, and what each of them wrote',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 8 },
  tables: ['email', 'email_send'],
  async loadEntity({ type, id, mode }) {
    if (mode === 'room') return {};
    const isTracked = type === 'contact' || type === 'company' || type === 'lead';
    const [answer, tracked] = await Promise.all([
      ask(recordMail, { type, id }),
      isTracked ? ask(trackingSummary, { entityType: type, entityId: id }) : undefined,
      on._zvCfgEnsure(),
    ]);
    if (!('emails' in answer)) return {};
    const { emails, contactCount = 0, total: emailTotal, photos: mailPhotos } = answer;
    return { emails, emailContactCount: contactCount, emailTotal, mailPhotos, trk: tracked?.ok ? tracked : undefined };
  },
  count: ({ emails, emailTotal }) => emailTotal || emails?.length || undefined,
  headerActions: ({ emails, trk }) =>
    emails?.length ? html`${on._trackCountPills(trk, 'soc')}<span id="ehViews" class="row">${viewChips()}</span>` : '',
  renderEntity(context) {
    const { emails, emailTotal = 0, mailPhotos = {} } = context;
    const room = context.mode === 'room' && roomOf(context);
    if (room) return sharedColumns(room);
    if (!emails) return unread('Mail', 'email_history');
    hold({ emails, photos: mailPhotos });
    cut = emailTotal > emails.length ? `The latest ${emails.length} of ${counted(emailTotal, 'email')}. The inbox has the older ones.` : '';
    return emails.length ? html`<div id="ehViewer">${viewerHtml()}</div>` : noMail(context);
  },
  renderRoom(context) {
    const room = roomOf(context);
    return room ? roomMails(room) : '';
  },
  afterRender: watchViewer,
});
