/** Publishes a page for the seller of a home: which home, what it shows, what will happen, one press. */
import { ask } from '#core/page/ask.ts';
import { call, checked, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, pill, row, select, textArea, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import {
  isSellerPageUp,
  noteToSeller,
  publishSellerPage,
  saveSellerPage,
  type SellerPart,
  sellerParts,
  sellerPageStatus,
  type TakeDownRule,
  unpublishSellerPage,
} from '../../shared/seller-page.ts';
import { type SellerHome, sellerHomes } from '../../shared/start-routes.ts';
import { backHome, current, drawn, homeNamed, homeRows, longDay, option, stage, waiting } from './pieces.ts';

interface Choices {
  canAnswer: boolean;
  code: string;
  note: string;
  /** As it stands on the page. */
  noteWas: string;
  takeDown: TakeDownRule;
  takeDownDate: string;
  show: { [Part in SellerPart]: boolean };
}
export interface SellerView extends ViewState {
  view: 'seller';
  /** The home, the choices, what happens, the result. */
  step: number;
  homes: SellerHome[];
  /** Why the homes could not be read. */
  unread?: string | undefined;
  home?: SellerHome;
  live: boolean;
  url: string;
  wasLive?: boolean;
  result?: { url: string };
  s?: Choices;
  busy: boolean;
  busyText?: string;
  error: string;
  /** The page went up, and this did not. */
  missed?: string;
}

const mine = (): SellerView | undefined => current<SellerView>('seller');
const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
/** Of some sellers nothing but an address is known. */
const firstName = ({ seller }: SellerHome): string => firstNameOf(seller?.name ?? '');
const sellerName = (home: SellerHome): string => firstName(home) || 'the seller';

/** `who` are typed words that name a home; with `listingId` it is that home, whatever others are called. */
export async function openSeller(who = '', listingId = ''): Promise<void> {
  const place = waiting(who ? `seller page for ${who}` : 'create a seller page');
  const answer = await ask(sellerHomes, {});
  if (stage().ST.cur !== place) return;
  const homes = answer.ok && answer.canPublish ? answer.homes : [];
  const unread = !answer.ok ? answer.error : answer.canPublish ? undefined : 'This version can’t publish pages for sellers yet.';
  stage().done({ view: 'seller', step: 1, homes, unread, live: false, url: '', busy: false, error: '', said: '' } as SellerView);
  const wanted = listingId || homeNamed(homes, who);
  if (wanted) await _zvsSfPick(wanted);
}

export async function _zvsSfPick(listingId: string): Promise<void> {
  const view = mine();
  const home = view?.homes.find(({ id }) => id === listingId);
  if (!view || !home || view.busy) return;
  drawn(view, { busy: true, error: '' });
  stage().setBusy(true);
  const status = await ask(sellerPageStatus, { listingId });
  stage().setBusy(false);
  // Without what is stored, a press would take the code off a live page and show what was hidden.
  if (!status.ok) return drawn(view, { busy: false, error: `The page’s settings could not be read: ${status.error}` });
  const { settings, room } = status;
  const { show = {}, takeDown, update = '' } = settings ?? {};
  drawn(view, {
    busy: false,
    home,
    step: 2,
    live: isSellerPageUp(room),
    url: room?.url ?? '',
    s: {
      canAnswer: settings?.canAnswer ?? false,
      code: settings?.password ?? '',
      note: update,
      noteWas: update,
      takeDown: takeDown?.when || 'sold30',
      takeDownDate: takeDown?.date ?? '',
      show: Object.fromEntries(sellerParts.map(([key]) => [key, show[key] !== false])) as Choices['show'],
    },
  });
}

export function _zvsSf<Key extends keyof Choices>(key: Key, given: Choices[Key], redraw = true): void {
  const view = mine();
  if (!view?.s || view.busy) return;
  view.s[key] = given;
  if (redraw) stage().render();
}
export function _zvsSfShow(part: SellerPart, isOn: boolean): void {
  const view = mine();
  if (!view?.s || view.busy) return;
  view.s.show[part] = isOn;
  stage().render();
}
export function _zvsSfStep(step: number): void {
  const view = mine();
  if (view && !view.busy && (step === 1 || view.s)) drawn(view, { step, error: '' });
}

const isDay = (day: string): boolean => /^\d{4}-\d\d-\d\d$/.test(day);

export async function _zvsSfGo(): Promise<void> {
  const view = mine();
  if (!view?.s || !view.home || view.busy) return;
  const { s, live } = view;
  const listingId = view.home.id;
  if (s.takeDown === 'date' && !isDay(s.takeDownDate)) return drawn(view, { error: 'Pick the day the page comes down.', step: 2 });
  drawn(view, { busy: true, busyText: 'Publishing…', error: '' });
  const fail = (error: string): void => drawn(view, { busy: false, error: error || 'The page was not published.' });
  const saved = await ask(saveSellerPage, {
    listingId,
    canAnswer: s.canAnswer && s.show.questions,
    password: s.code.trim(),
    show: s.show,
    takeDown: { when: s.takeDown || 'sold30', date: s.takeDown === 'date' ? s.takeDownDate : '' },
  });
  if (!saved.ok) return fail(saved.error);
  const noted = s.note === s.noteWas ? { ok: true as const } : await ask(noteToSeller, { listingId, text: s.note });
  const answer = await ask(publishSellerPage, { listingId });
  if (!answer.ok) return fail(answer.error);
  if (noted.ok) s.noteWas = s.note;
  const missed = noted.ok ? '' : `Your note was not saved: ${noted.error}`;
  drawn(view, { busy: false, wasLive: live, live: true, url: answer.url, result: answer, step: 4, missed });
}

export function sellerHappens({ home, s, live }: Pick<SellerView, 'home' | 's' | 'live'>): string[] {
  if (!home || !s) return [];
  const first = sellerName(home);
  const labels = (isOn: boolean): string =>
    sellerParts
      .filter(([key]) => s.show[key] === isOn)
      .map(([, label]) => label.toLowerCase())
      .join(', ');
  const [shown, off] = [labels(true), labels(false)];
  const comesDown = {
    never: 'It stays up until you take it down.',
    date: `It comes down on its own on ${longDay(s.takeDownDate) || 'the day you pick'}.`,
    sold: 'It comes down on its own the day the home sells or comes off the market.',
    sold30: 'It comes down on its own 30 days after the home sells or comes off the market.',
  };
  return [
    live
      ? `The page for ${home.addr} updates with these choices.`
      : `A page for ${home.addr} goes live, at a link of its own${home.seller ? ` for ${first}` : ''}.`,
    'They always see the home, its price and status, where the sale stands, and the deal’s clock once it’s under contract.',
    shown && `They also see: ${shown}.`,
    off && `Left off the page entirely (not just hidden): ${off}.`,
    s.show.questions &&
      (s.canAnswer
        ? `${capital(first)} can answer buyers’ questions on the page. An answer reaches the buyer signed “the seller” and comes to you too.`
        : `${capital(first)} can read buyers’ questions and your answers, but not answer them.`),
    s.code.trim()
      ? `It asks for the code ${s.code.trim()} before it opens.`
      : 'Anyone with the link can open it. Add a code if you want one.',
    s.note.trim() && (s.note === s.noteWas ? 'Your note stays at the top.' : 'Your note shows at the top, dated today.'),
    'It refreshes on its own as showings, offers and feedback come in.',
    comesDown[s.takeDown] ?? comesDown.sold30,
  ].filter((line) => typeof line === 'string' && line !== '') as string[];
}

export function _zvsSfEmail(): void {
  const view = mine();
  const { home, s, result, url } = view ?? {};
  if (!view || !s || !home?.seller) return;
  const lines = [
    `Hi ${firstName(home) || 'there'},`,
    `Here is a page for ${home.addr} that shows where things stand: showings, feedback, offers and what comes next. It keeps itself up to date, so you can check it any time.`,
    result?.url || url || '',
    ...(s.code.trim() ? [`The access code is ${s.code.trim()}.`] : []),
    ...(s.show.questions && s.canAnswer ? ['When buyers ask about the home, you can answer them right on the page.'] : []),
  ];
  void on._mailCompose({
    mode: 'new',
    to: home.seller.email,
    subject: `Your home’s page: ${home.addr}`,
    kind: 'oneoff',
    source: 'seller-page',
    body: `${lines.join('\n\n')}\n`,
  });
}

/** Asks, and takes a seller's page down. */
export async function szDown(listingId: string, address: string, then: () => unknown): Promise<void> {
  const detail = 'The seller’s link stops working. Everything on the listing stays, and you can publish it again any time.';
  if (!(await showConfirm(`Take down the seller page for ${address}?`, [detail], 'Take it down'))) return;
  stage().setBusy(true);
  const answer = await ask(unpublishSellerPage, { listingId });
  stage().setBusy(false);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Not taken down', msg: answer.error });
  const msg = `${address}. The link no longer opens. You can publish it again any time.`;
  on.showToast({ kind: 'success', title: 'Seller page taken down', msg });
  await then();
}
export async function _zvsSfDown(): Promise<void> {
  const view = mine();
  if (!view?.home) return;
  const { id, addr, page } = view.home;
  await szDown(id, addr, () => {
    if (page) page.live = false;
    return _zvsSfPick(id);
  });
}

const rules: { value: TakeDownRule; label: string }[] = [
  { value: 'sold30', label: '30 days after the home sells or comes off the market' },
  { value: 'sold', label: 'The day the home sells or comes off the market' },
  { value: 'date', label: 'On a day that you pick' },
  { value: 'never', label: 'Never, until you take it down' },
];

function choices(s: Choices, live: boolean): Html {
  const kit = on._zvsWizKit;
  return html`${kit.lbl('The page shows')}
    ${sellerParts.map(([key, label]) => option(label, '', s.show[key], call('_zvsSfShow', key, checked)))}
    ${s.show.questions && option('The seller may answer buyers’ questions', 'An answer is signed “the seller”, and comes to you too', s.canAnswer, call('_zvsSf', 'canAnswer', checked))}
    ${kit.lbl('Who opens it, and for how long')}
    ${field({ label: 'Access code', value: s.code, hint: 'Empty: anyone with the link can open it', input: call('_zvsSf', 'code', value, false) })}
    ${select({ label: 'It comes down', value: s.takeDown, choices: rules, change: call('_zvsSf', 'takeDown', value as never) })}
    ${s.takeDown === 'date' && field({ label: 'On', type: 'date', value: s.takeDownDate, change: call('_zvsSf', 'takeDownDate', value) })}
    ${textArea({ label: 'Your note at the top', value: s.note, rows: 3, input: call('_zvsSf', 'note', value, false) })}
    ${live && stage().go(button({ label: 'Take the page down', kind: 'quiet', press: call('_zvsSfDown') }))}`;
}

const steps = ['The home', 'The page', 'Here’s what happens', 'Done'];

on._zvsView<SellerView>('seller', {
  hasBox: () => false,
  draw(view) {
    const [kit, at] = [on._zvsWizKit, stage()];
    const { step, homes, home, s, live, unread, url, wasLive, missed } = view;
    const head = kit.head('A page for your seller', home?.addr ?? '', steps, step, '_zvsSfStep');
    if (step === 4 && home && s) {
      const parts = [
        {
          ok: true,
          text: html`The page is ${wasLive ? 'up to date' : 'live'}: <a href="${url}" onclick="${call('_roomLookAt', url, event)}">${url}</a>`,
        },
        ...(missed ? [{ ok: false, text: missed }] : []),
      ];
      const buttons = [...(home.seller ? [kit.btn(at, `Email it to ${sellerName(home)}`, call('_zvsSfEmail'), true)] : []), backHome()];
      return html`${head}${kit.done(at, wasLive ? 'Their page is updated' : 'Their page is live', parts, buttons)}`;
    }
    const press = step === 3 ? call('_zvsSfGo') : call('_zvsSfStep', 3);
    const label = step === 3 ? (live ? 'Update the page' : 'Publish the page') : 'Continue';
    const body =
      step === 1 || !s
        ? homeRows(homes, ({ id }) => call('_zvsSfPick', id), unread, call('_zvsChip', 'seller'))
        : step === 2
          ? choices(s, live)
          : kit.what(sellerHappens(view));
    const title = step === 1 ? 'Which home?' : steps[step - 1]!;
    return html`${head}${kit.card(at, html`${kit.h2(at, title)}${body}${kit.nav(at, view, step - 1, step === 1 ? '' : press, label, '_zvsSfStep')}`)}`;
  },
});

interface SellerPagesView extends ViewState {
  view: 'spages';
  homes: SellerHome[];
  unread?: string | undefined;
  /** Another view took its place: what was done there shows when one comes back. */
  isLeft?: boolean;
}

/** The sellers' pages that were published, those that are up first. */
async function publishedPages(): Promise<Pick<SellerPagesView, 'homes' | 'unread'>> {
  const answer = await ask(sellerHomes, {});
  if (!answer.ok) return { homes: [], unread: answer.error };
  const homes = answer.homes.filter(({ page }) => page);
  return { homes: homes.toSorted((a, b) => Number(b.page?.live) - Number(a.page?.live)), unread: undefined };
}

export async function openSellerPages(): Promise<void> {
  const place = waiting('seller pages');
  const pages = await publishedPages();
  if (stage().ST.cur === place) stage().done({ view: 'spages', said: 'seller pages', ...pages } as SellerPagesView);
}
async function readAgain(view: SellerPagesView): Promise<void> {
  const pages = await publishedPages();
  if (pages.unread === undefined) drawn(view, pages);
}
export async function _zvsSpDown(listingId: string, address: string): Promise<void> {
  const view = current<SellerPagesView>('spages');
  if (view) await szDown(listingId, address, () => readAgain(view));
}

on._zvsView<SellerPagesView>('spages', {
  before(view) {
    view.isLeft = stage().ST.cur !== view;
  },
  after(view) {
    if (!view.isLeft) return;
    view.isLeft = false;
    void readAgain(view);
  },
  draw({ homes, unread }) {
    const one = ({ id, addr, town, seller, page }: SellerHome): Html =>
      row({
        title: html`<span class="cut">${addr}</span> ${pill(page?.live ? 'Live' : 'Taken down', page?.live ? 'green' : 'muted')}`,
        detail: [seller?.name, town].filter(Boolean).join(' · '),
        press: call('_zvsSpOpen', id),
        ...(page?.live && {
          actions: html`${button({ label: 'Open', small: true, press: call('_roomLookAt', page.url) })}${button({ label: 'Take down', small: true, press: call('_zvsSpDown', id, addr) })}`,
        }),
      });
    const add = button({ label: 'New seller page', small: true, press: call('_zvsChip', 'seller') });
    const none = empty({ text: 'No seller has a page yet.', action: add });
    const body =
      unread === undefined
        ? homes.length > 0
          ? html`${homes.map(one)}`
          : none
        : empty({ text: unread, action: tryAgain(call('_zvsChip', 'spages')), alert: true });
    return html`${stage().title('Seller pages')}${card({ title: 'Pages', count: homes.length, actions: add, body })}`;
  },
});
export async function _zvsSpOpen(listingId: string): Promise<void> {
  await openSeller('', listingId);
}
