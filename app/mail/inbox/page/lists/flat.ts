/** The flat list of messages, and the results of a search, which stand in its place. Only the rows in view are read and drawn. */
import { latinKey } from '#core/page/latin-key.ts';
import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, openList, type Rows, type RowsView, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { findAccounts, type AccountChoice } from '../../shared/routes.ts';
import { _inboxMsgCompanyId, messagesOf } from '../conversation/context.ts';
import { _zvMsgPersonOf } from '../conversation/identity.ts';
import { _zvEnrichPeople, onPeopleKnown } from '../conversation/people.ts';
import { paintWaiting } from '../conversation/waiting.ts';
import { inbox } from '../state.ts';
import { noMail } from './buckets.ts';
import { draftsHtml, readDrafts } from './drafts.ts';
import { flatHeadHtml, flatQuery, searchHeadHtml, showsDrafts } from './flat-head.ts';
import { _inboxFitHeight, byId } from './frame.ts';
import { flatRow } from './message-row.ts';
import { emptyList, type Paged, readRowIds, readRows } from './paged.ts';
import {
  _inboxCtxIds,
  _inboxRowClick,
  _inboxRowSelPaint,
  _zvSelSet,
  isPicked,
  pick,
  type Pickable,
  pickedCount,
  pickFrom,
} from './selection.ts';

type Row = [InboxMessage, ...InboxMessage[]];

const rowHeight = 44;
let list: Paged | undefined;
let shown: { place: HTMLElement; view: RowsView<Row> } | undefined;
let loads = 0;
let isReading = false;

const tell = (error: unknown): void =>
  void showToast({ id: 'inbox-list', kind: 'error', title: 'The list could not be read', msg: (error as Error).message });

/** The rows in view are read with some on either side. */
const rowsBefore = 20;
const rowsAfter = 60;
const readAround = (paged: Paged, first: number): Promise<void> => readRows(paged, Math.max(0, first - rowsBefore), first + rowsAfter);

/** What went out often has its recipients' addresses alone; the book knows their names, and everybody's picture. */
function knowPeople({ rows, messages }: Paged, from: number, to: number): void {
  const heads = rows.slice(from, to).flatMap(([id = ''] = []) => messages.get(id) ?? []);
  void _zvEnrichPeople(heads.map((head) => _zvMsgPersonOf(head).email));
}
onPeopleKnown(() => shown?.view.redraw());

/** One page at a time: a fast scroll passes many that nobody looks at. */
async function readMore(paged: Paged, from: number, to: number): Promise<void> {
  if (isReading) return;
  const { total } = paged;
  isReading = true;
  const failed = await readRows(paged, from, to).then(
    () => false,
    (error) => (tell(error), true),
  );
  isReading = false;
  if (failed) return;
  // Mail came or went since the other pages were read, so their places have moved.
  if (paged === list && paged.total !== total) return on._inboxLoadInbox();
  if (paged === list) inbox._inboxFlatMsgs = [...paged.messages.values()];
  knowPeople(paged, from, to);
  shown?.view.redraw();
}

function rowsOf(paged: Paged): Rows<Row> {
  return {
    count: paged.total,
    at(index) {
      const [head, ...others] = (paged.rows[index] ?? []).flatMap((id) => paged.messages.get(id) ?? []);
      return head && [head, ...others];
    },
    key: ([head]) => head.id,
    want: (from, to) => void readMore(paged, from, to),
  };
}

export const flatList: Pickable & { reveal(id: string): void } = {
  rowOf: (id) => list?.rows[list.places.get(id) ?? -1],
  async between(ends) {
    if (!list) return [];
    const places = ends ? ends.flatMap((id) => list?.places.get(id) ?? []) : [0, list.total - 1];
    if (!places.length || !list.total) return [];
    return readRowIds(list, Math.min(...places), Math.max(...places) + 1).catch((error) => (tell(error), []));
  },
  paint: () => shown?.view.redraw(),
  reveal(id) {
    const at = list?.rows.findIndex((ids) => ids?.includes(id)) ?? -1;
    if (at >= 0) shown?.view.goTo(at);
  },
};

/** Space picks the current row and Ctrl+A all; Delete and E act on it, or on the selection that it is part of. */
function pressKey(press: KeyboardEvent): void {
  const grid = press.target as HTMLElement;
  const id = grid.role === 'grid' && grid.querySelector<HTMLElement>('.current [data-rowid]')?.dataset['rowid'];
  if (!id) return;
  const withCommand = press.ctrlKey || press.metaKey;
  if (press.key === ' ') void pick(id, !isPicked(id), press.shiftKey);
  else if (latinKey(press) === 'a' && withCommand) void _zvSelSet('data-flatsel', true);
  else if (press.key === 'Delete' || press.key === 'Backspace')
    void (isPicked(id) ? on._inboxFlatBulk('delete') : on._inboxDeleteIdsCsv(_inboxCtxIds(id).join(',')));
  else if (latinKey(press) === 'e' && !withCommand) void on._inboxArchiveIds(_inboxCtxIds(id), true);
  else return;
  press.preventDefault();
}

function show(place: HTMLElement, paged: Paged): void {
  list = paged;
  inbox._inboxFlatMsgs = [...paged.messages.values()];
  if (shown?.place === place) return shown.view.show(rowsOf(paged));
  place.onkeydown = pressKey;
  const view = openList(place, {
    label: 'Messages',
    rows: rowsOf(paged),
    rowHeight,
    write: (row) => flatRow(row, list?.accounts.get(row[0].companyId ?? '')),
    open: ([head], how) => _inboxRowClick(how, head.id),
    empty: html`<div id="inbFlatNone"></div>`,
  });
  shown = { place, view };
}

/** Puts something else than rows into the list's place. A new element, since the rows' view listens to the old one. */
function showInstead(place: HTMLElement, content: string): void {
  [list, shown] = [undefined, undefined];
  pickFrom(undefined);
  place.replaceWith(Object.assign(document.createElement('div'), { id: place.id, className: 'rows', innerHTML: content }));
}

export function drawFlatHead(): void {
  rewriteInto('inbFlatHead', flatHeadHtml());
  _inboxRowSelPaint();
}

async function accountsNamed(q: string | undefined): Promise<AccountChoice[]> {
  const answer = q ? await ask(findAccounts, { q }) : undefined;
  return answer?.ok ? answer.companies.slice(0, 4) : [];
}

/** What came into the open conversation shows there, too, and so does the account that it was filed under since. */
function followOpen({ rows }: Paged): void {
  const { _inboxOpenMsgId: open, _inboxOpenMsgObj: message, _inboxCurThreadHash: hash } = inbox;
  const held = new Set(messagesOf(hash).map(({ id }) => id));
  const row = open ? rows.find((ids) => ids?.includes(open)) : undefined;
  if (row?.some((id) => !held.has(id))) return void on._inboxBubbleRepaint();
  paintWaiting(hash);
  if (message && byId('inbInboxRailCol')?.dataset['account'] !== _inboxMsgCompanyId(message)) on._inboxRefreshRail(message);
}

/** Loads and draws the flat list. The same list as before keeps its place and its selection. */
export async function _inboxLoadInbox(): Promise<void> {
  const place = byId('inbInboxListCol');
  if (!place) return;
  const load = ++loads;
  const isCurrent = (): boolean => load === loads && place.isConnected;
  const drafts = showsDrafts() || inbox._inboxDraftsN === null ? readDrafts() : undefined;
  if (showsDrafts()) {
    const failure = (await drafts) ?? '';
    if (!isCurrent()) return;
    drawFlatHead();
    return showInstead(place, draftsHtml(failure).text);
  }
  const paged = emptyList(flatQuery());
  const isSame = shown?.place === place && JSON.stringify(list?.query) === JSON.stringify(paged.query);
  const first = isSame ? Math.floor(place.scrollTop / rowHeight) : 0;
  const reading = async (): Promise<void> => {
    await readAround(paged, first);
    // Where many came or went above them, the rows in view stand elsewhere now.
    const pushed = first && list ? paged.total - list.total : 0;
    if (Math.abs(pushed) > rowsBefore && first + pushed > 0) await readAround(paged, first + pushed);
    // Picked rows may lie anywhere in the list.
    if (isSame && pickedCount()) await readRowIds(paged, 0, paged.total);
  };
  const [failure, companies] = await Promise.all([reading().catch((error: Error) => error), accountsNamed(paged.query.q), drafts]);
  if (!isCurrent()) return;
  rewriteInto('inbFlatHead', paged.query.q ? searchHeadHtml(paged.total, companies) : flatHeadHtml());
  if (failure && isSame) return tell(failure);
  if (failure) return showInstead(place, empty({ text: failure.message, action: tryAgain(call('_inboxLoadInbox')), alert: true }).text);
  if (!isSame) place.scrollTop = 0;
  show(place, paged);
  // A list that grew or shrank is looked at elsewhere than before.
  const top = Math.floor(place.scrollTop / rowHeight);
  knowPeople(paged, top, top + rowsAfter);
  if (!paged.total) rewriteInto('inbFlatNone', paged.query.q ? empty({ text: 'No mail matches this search.' }) : noMail('Nothing here.'));
  if (isSame) _inboxRowSelPaint();
  else pickFrom(flatList);
  if (isSame) followOpen(paged);
  _inboxFitHeight();
}
