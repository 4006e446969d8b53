/** Which homes fit which buyers, from either side and all at once; what is ticked is mailed after a review. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, pill, row, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { counted } from '#core/shared/counted.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import {
  type BoardRow,
  listingBuyers,
  type MatchedBuyer,
  matchesBoard,
  type QueuedMatches,
  type QueueMatches,
  queueMatches,
} from '../../shared/matches-routes.ts';
import { _lbWhyMiss } from '../../shared/score.ts';
import { type BuyerMatches, buyerMatches } from '../../shared/start-routes.ts';
import { hasMailToReview, queuedHtml, queuedTitle } from '../matches/result.ts';
import { drawn, stage, waiting } from './pieces.ts';

type Answer<Of extends { answer?: unknown }> = NonNullable<Of['answer']>;
type Fits = 'all' | 'high' | 'mid' | 'low';

/** Each view keeps its own ticks, so that after Back none of them are another view's. */
interface Ticked extends ViewState {
  sel: { [id: string]: boolean };
  unread?: string | undefined;
  /** Mails were written since it was read. */
  isOld?: boolean;
}
interface BuyerView extends Ticked {
  view: 'matches';
  contactId: string;
  M?: BuyerMatches | undefined;
  filter: Fits;
}
interface HomeView extends Ticked {
  view: 'lbuyers';
  listingId: string;
  B?: Answer<typeof listingBuyers> | undefined;
}
interface BoardView extends Ticked {
  view: 'mboard';
  D?: Answer<typeof matchesBoard> | undefined;
}
interface QueuedView extends ViewState {
  view: 'queued';
  Q: QueuedMatches;
}
type AnyView = BuyerView | HomeView | BoardView;
interface Opening {
  said?: string;
  replace?: boolean;
}

function mine(): AnyView | undefined {
  const { cur } = stage().ST;
  return cur && ['matches', 'lbuyers', 'mboard'].includes(cur.view) ? (cur as AnyView) : undefined;
}

async function opened<State extends AnyView>(said: string, replace: boolean | undefined, read: () => Promise<State>): Promise<void> {
  const at = stage();
  at.setBusy(true);
  const place = replace ? at.ST.cur : waiting(said);
  const state = await read();
  if (at.ST.cur === place) at.done(state);
}
const told = <Data>(answer: ({ ok: true } & Data) | { ok: false; error: string }): { data?: Data; unread?: string } =>
  answer.ok ? { data: answer } : { unread: answer.error };

export function openMatches(contactId: string, { said = 'matches', replace }: Opening = {}): Promise<void> {
  return opened<BuyerView>(said, replace, async () => {
    const { data, unread } = told(await ask(buyerMatches, { contact: contactId }));
    return { view: 'matches', said, contactId, M: data, unread, filter: 'all', sel: {} };
  });
}
export function openLBuyers(listingId: string, { said = 'who it fits', replace }: Opening = {}): Promise<void> {
  return opened<HomeView>(said, replace, async () => {
    const { data, unread } = told(await ask(listingBuyers, { id: listingId }));
    return { view: 'lbuyers', said, listingId, B: data, unread, sel: {} };
  });
}
export function openBoard({ said = 'matches', replace }: Opening = {}): Promise<void> {
  return opened(said, replace, () => readBoard(said));
}
export async function readBoard(said: string): Promise<BoardView> {
  const { data, unread } = told(await ask(matchesBoard, {}));
  return { view: 'mboard', said, D: data, unread, sel: {} };
}
const openAgain = (view: AnyView, replace = true): Promise<void> => {
  const options = { replace, ...(view.said && { said: view.said }) };
  if (view.view === 'matches') return openMatches(view.contactId, options);
  return view.view === 'lbuyers' ? openLBuyers(view.listingId, options) : openBoard(options);
};

/** After Back, the counts are those of now. */
function readAgain(view: AnyView): void {
  if (!view.isOld) return;
  delete view.isOld;
  void openAgain(view);
}

export async function _zvsMatches(contactId: string): Promise<void> {
  await openMatches(contactId);
}
export async function _zvsLBuyers(_type: string, listingId: string): Promise<void> {
  await openLBuyers(listingId);
}
export async function _zvsMAgain(): Promise<void> {
  const view = mine();
  if (view) await openAgain(view);
}
export function _zvsMFilter(filter: Fits): void {
  const view = mine();
  if (view?.view === 'matches') drawn(view, { filter });
}

const picked = ({ sel }: Ticked): string[] => Object.keys(sel).filter((id) => sel[id]);

export function _zvsMSel(id: string, isOn: boolean): void {
  const view = mine();
  if (!view) return;
  view.sel[id] = isOn;
  _zvsMRedrawCards();
}

/** Shows what is ticked where it stands, so that a long list keeps its place. */
export function _zvsMRedrawCards(): void {
  const view = mine();
  if (!view) return;
  const bar = document.getElementById('zvsMBar');
  if (bar) bar.outerHTML = barHtml(view).text;
  for (const box of document.querySelectorAll<HTMLInputElement>('#zvStartStage [data-zvs-pick]')) {
    // A buyer with two searches has two rows.
    box.checked = view.sel[box.dataset['zvsPick'] ?? ''] === true;
    box.closest('.li')?.classList.toggle('zvs-picked', box.checked);
  }
}

function asked(view: AnyView): QueueMatches {
  const ids = picked(view);
  const one = { anyFit: true, resend: true, minFit: 'mid' } as const;
  if (view.view === 'matches') return { listingIds: ids, contactIds: [view.contactId], ...one };
  if (view.view === 'lbuyers') return { listingIds: [view.listingId], contactIds: ids, ...one };
  return { listingIds: ids, minFit: 'mid' };
}

let isQueueing = false;

export async function _zvsMSend(): Promise<void> {
  const view = mine();
  if (!view || !picked(view).length || isQueueing) return;
  isQueueing = true;
  stage().setBusy(true);
  const answer = await ask(queueMatches, asked(view));
  isQueueing = false;
  stage().setBusy(false);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Nothing was queued', msg: answer.error });
  view.sel = {};
  for (const other of [view, ...stage().ST.stack]) Object.assign(other, { isOld: true });
  if (mine() === view) stage().show({ view: 'queued', said: '', Q: answer } as QueuedView);
  else on.showToast({ kind: 'success', title: `${counted(answer.queued.length, 'email')} waiting for your review` });
}

/** Opens the view under the result afresh, so that it counts what was queued. */
export async function _zvsMBack(): Promise<void> {
  const { ST, setBusy, render } = stage();
  const before = ST.stack.pop() as AnyView | undefined;
  if (!before) return on._zvsHome();
  ST.cur = before;
  if (!mine()) return render();
  setBusy(true);
  ST.cur = { view: 'loading', ...(before.said && { said: before.said }) };
  render();
  await openAgain(before, false);
}

// How they are drawn.

export function fitPill(fit: string, score: number): Html {
  const [label, tone] = fit === 'high' ? ['Strong fit', 'ok'] : fit === 'mid' ? ['Good fit', 'accent'] : ['Weak fit', 'muted'];
  const shown = Number.isFinite(score) ? Math.round(score) : 0;
  return html`<span class="zvm-fit ${tone}">${label} <i class="zvm-bar"><i style="width:${Math.max(4, Math.min(100, shown))}%"></i></i> <b class="num">${shown}</b></span>`;
}

export function whyList(why: readonly string[]): Html {
  return html`${why.map((reason) => {
    const words = reason.replace(/^has: /i, '');
    if (reason.startsWith('not seen')) return html`<span class="zvm-why muted">${words}</span>`;
    return _lbWhyMiss(reason) ? html`<span class="zvm-why soon">${words}</span>` : html`<span class="zvm-why">✓ ${words}</span>`;
  })}`;
}

const mailed = (sent: { status: string } | undefined): Html | false =>
  sent !== undefined && pill(sent.status === 'sent' ? 'Emailed' : 'Waiting for review', 'muted');

function tickBox({ sel }: Ticked, id: string, label: string): Html {
  const own = {
    type: 'checkbox',
    class: 'chk',
    'data-zvs-pick': id,
    checked: sel[id],
    'aria-label': `Pick ${label}`,
    onchange: call('_zvsMSel', id, checked),
  };
  return html`<input${attributes(own)} />`;
}

function barHtml(view: AnyView): Html {
  const { length } = picked(view);
  const what = view.view === 'lbuyers' ? counted(length, 'buyer') : counted(length, 'home');
  if (!length) return html`<p id="zvsMBar" class="hint">Tick what is to be sent. You read each email before it goes.</p>`;
  return html`<div id="zvsMBar" class="zvm-send"><b>${what} picked</b>${button({ label: 'Write the emails', kind: 'primary', press: call('_zvsMSend') })}</div>`;
}

interface Line {
  id: string;
  name: string;
  press?: Call | undefined;
  title: string | Html;
  detail: Html;
  figure?: string;
}
function line(view: AnyView, { id, name, press, title, detail, figure }: Line): Html {
  return row({
    mark: id ? tickBox(view, id, name) : html``,
    title,
    detail,
    ...(figure && { figure }),
    ...(press && { press }),
    more: { class: ['li zvm-line', press && 'can-press', view.sel[id] && 'zvs-picked'].filter(Boolean).join(' ') },
  });
}

const failed = (unread: string | undefined): Html =>
  empty({ text: unread ?? 'It could not be read.', action: tryAgain(call('_zvsMAgain')), alert: true });
const list = (title: string, rows: Html, count: number, none: string): Html =>
  card({ title, count, body: count ? rows : empty({ text: none }) });

on._zvsView<BuyerView>('matches', {
  after: readAgain,
  draw(view) {
    const { M, unread, filter } = view;
    if (!M) return failed(unread);
    const rows = M.rows.filter(({ fit }) => filter === 'all' || fit === filter);
    const of = (fit: Fits): number => M.rows.filter((one) => one.fit === fit).length;
    const filters: [Fits, string][] = [
      ['all', 'All'],
      ['high', 'Strong fits'],
      ['mid', 'Good fits'],
      ['low', 'Weak fits'],
    ];
    const one = ({ id, type, address, town, price, status, fit, score, why, sent }: BuyerMatches['rows'][number]): Html =>
      line(view, {
        id,
        name: address,
        press: call('_zvsLBuyers', type, id),
        title: html`<span class="cut">${address}</span> ${fitPill(fit, score)} ${mailed(sent)}`,
        detail: html`<span class="cut">${[town, status].filter(Boolean).join(' · ')} ${whyList(why)}</span>`,
        ...(price && { figure: fullMoney(price) }),
      });
    const none = M.searches ? 'No home on the market fits their search yet.' : `${M.name} has no search on file yet.`;
    const chips = filters.map(([key, label]) =>
      chip({ label, figure: key === 'all' ? M.rows.length : of(key), on: filter === key, press: call('_zvsMFilter', key) }),
    );
    return html`${stage().band({ kicker: 'What fits', name: M.name })}${stage().chips(chips)}${list('Homes', lateRows(rows, one, 14), rows.length, none)}${barHtml(view)}`;
  },
});

on._zvsView<HomeView>('lbuyers', {
  after: readAgain,
  draw(view) {
    const { B, unread } = view;
    if (!B) return failed(unread);
    const { rows, counts, address, price } = B;
    const sent = rows.filter((one) => one.sent);
    const held = sent.some((one) => one.sent?.status !== 'sent');
    const one = ({ contactId, name, fit, score, starred, requestedAt, sent: had, why }: MatchedBuyer): Html =>
      line(view, {
        id: contactId,
        name,
        press: contactId ? call('_zvsMatches', contactId) : undefined,
        title: html`<span class="cut">${name}</span> ${fitPill(fit, score)} ${starred && pill('Starred it', 'amber')} ${requestedAt && pill('Asked to see it', 'amber')} ${mailed(had)}`,
        detail: html`<span class="cut">${whyList(why)}</span>`,
      });
    const boxes = [
      { label: 'Strong fits', value: String(counts.high), note: 'Score 75 and up' },
      { label: 'Good fits', value: String(counts.mid), note: 'Score 50 to 74' },
      { label: 'Weak fits', value: String(counts.low), note: 'Worth a look' },
      { label: 'Emailed', value: String(sent.length), note: held ? 'Some waiting for your review' : 'Of the buyers it fits' },
    ];
    const facts = [price, `${counted(rows.length, 'buyer')} fit`].filter(Boolean).join(' · ');
    return html`${stage().band({ kicker: `Who it fits · ${facts}`, name: address || 'This home' })}${stage().counts(boxes)}
      ${list('Buyers', lateRows(rows, one, 14), rows.length, 'No buyer’s search fits this home yet.')}${barHtml(view)}`;
  },
});

on._zvsView<BoardView>('mboard', {
  after: readAgain,
  draw(view) {
    const { D, unread } = view;
    const title = stage().title('Matches');
    if (!D) return html`${title}${failed(unread)}`;
    const { totals } = D;
    const rows = D.rows.filter(({ buyers, low }) => buyers > 0 || low > 0);
    const one = ({ id, type, address, price, town, status, emailed, held, high, mid, low }: BoardRow): Html => {
      const mails = [emailed > held && `emailed to ${emailed - held}`, held > 0 && `${held} waiting for your review`];
      return line(view, {
        id,
        name: address,
        press: call('_zvsLBuyers', type, id),
        title: address,
        detail: html`<span class="cut">${[town, price, status, ...mails].filter(Boolean).join(' · ')}</span>`,
        figure: `${high} strong · ${mid} good · ${low} weak`,
      });
    };
    const boxes = [
      { label: 'Homes that fit someone', value: String(totals.homesWithFits ?? 0), note: `of ${totals.homes ?? 0} on the market` },
      { label: 'Buyer searches', value: String(totals.searches ?? 0) },
      { label: 'Strong pairs', value: String(totals.high ?? 0), note: `${totals.mid ?? 0} good` },
      {
        label: 'Emailed',
        value: String(totals.peopleSent ?? 0),
        note: totals.peopleHeld > 0 ? `${totals.peopleHeld} waiting for your review` : 'buyers had homes from you',
      },
    ];
    return html`${title}<p class="muted">Every home on the market against every buyer’s search</p>${stage().counts(boxes)}
      ${list('Homes', lateRows(rows, one, 14), rows.length, 'No home fits a buyer’s search yet.')}${barHtml(view)}`;
  },
});

on._zvsView<QueuedView>('queued', {
  draw({ Q }) {
    const body = html`<div class="zvm-queued">${queuedHtml(Q)}</div>`;
    const review = hasMailToReview(Q) && button({ label: 'Review and send', kind: 'primary', press: call('_schedHeld') });
    return html`${card({ title: queuedTitle(Q), body })}${stage().go(html`${review}${button({ label: 'Back to the matches', press: call('_zvsMBack') })}`)}`;
  },
});
