// The owner's view of one Work Zone: the page as its reader sees it, and all that is done to it.
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, figure, iconButton, pageHead, pill, row, select } from '#core/page/kit.ts';
import { revealPanel, shownPanel } from '#core/page/panels.ts';
import { drawRowsInView, lateRows } from '#core/page/late-rows.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _roomPreviewUrl, personalLink } from '#zones/hub/shared/addresses.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { getWorkZone, type OpenZone } from '../../shared/routes.ts';
import { notifyOf } from '../../shared/rules.ts';
import { byId, tell } from '../tell.ts';
import { _zvWorkAcksHtml, fromReader } from './from-reader.ts';
import { parts, readerName, state } from './state.ts';

/** For a page that doesn't say when it is ready. */
const sendAgainMs = [0, 500, 1500, 3000];

/** The first personal link of the page's own reader. */
export function readerRef({ zone, content }: OpenZone): string {
  return Object.entries(content.viewers ?? {}).find(([, viewer]) => viewer.email === zone.email)?.[0] ?? '';
}

function accountRow({ cid, name, source, tell: note }: OpenZone['accounts'][number], open: OpenZone): Html {
  const mark =
    source === 'team'
      ? html`<span title="On the account team">${pill('TEAM', 'green')}</span>`
      : source === 'pipeline'
        ? html`<span title="In your open pipeline">${pill('PIPELINE', 'muted')}</span>`
        : html`<span title="Added by hand">${pill('ADDED', 'muted')}</span>`;
  const remove = iconButton({
    label: 'Take this account off the page',
    icon: 'close',
    small: true,
    press: call('_wzRemove', cid),
  });
  return row({
    title: name,
    detail: note,
    press: call('_openEntityPage', 'company', cid),
    actions: html`${mark}${parts.map(({ account }) => account?.(cid, open))}${remove}`,
    more: { title: 'Open the account' },
  });
}

function accountRows(open: OpenZone): Html {
  return open.accounts.length ? lateRows(open.accounts, (one) => accountRow(one, open), 12) : empty({ text: 'No accounts yet.' });
}

function settingsCard({ zone, live }: OpenZone): Html {
  const choices = [
    { value: 'updates', label: 'An email when something changes' },
    { value: 'daily', label: 'One email a day' },
    { value: 'off', label: 'No update emails' },
  ];
  const mails = zone.demo
    ? html`<p class="hint">The demonstration page never mails anybody.</p>`
    : select({
        label: `Emails to ${firstNameOf(zone.name ?? '') || 'them'}`,
        value: notifyOf(zone),
        choices,
        change: call('_wzNotify', value),
      });
  return card({
    title: 'This page',
    body: html`${mails}
      <div class="wz-foot">${button({ label: 'Your Slack profile', icon: 'message', small: true, press: call('_wzSlack'), more: { title: 'Shown on all your pages' } })}<span class="grow"></span>
      ${live && button({ label: 'Unpublish', small: true, kind: 'danger', press: call('_wzUnpublish') })}</div>`,
  });
}

function headOf(open: OpenZone): Html {
  const { zone, live, stillOpen, url } = open;
  const ref = readerRef(open);
  const actions = html`${live && url && button({ label: 'Copy link', icon: 'copy', press: call('_wzLink') })}
    ${live && !zone.demo && button({ label: 'Send the invite', icon: 'send', press: call('_wzInvite') })}
    ${button({ label: live ? 'Update now' : 'Publish', kind: 'primary', press: call('_wzUpdate') })}`;
  const stands = live
    ? html`${pill('LIVE', 'green')} <span class="muted">for ${zone.name || zone.email}, updated ${nearDay(zone.publishedAt)}</span>`
    : stillOpen
      ? html`${pill('STILL UP', 'amber')} <span class="late">The page goes down as soon as the service answers: ${stillOpen}</span>`
      : html`${pill('NOT PUBLISHED', 'muted')} <span class="muted">for ${zone.name || zone.email}</span>`;
  const link = url && _roomPreviewUrl(ref ? personalLink(url, ref) : url, open.previewKey);
  return html`${pageHead({ title: zone.pageTitle, actions })}
    <p class="wz-stands">${stands}<span class="grow"></span>${live && html`<a class="btn small" href="${link}" target="_blank" rel="noopener noreferrer">Open the live page</a>`}</p>`;
}

/** What stands in each place of the page; it is written again only where it differs, so that what is typed beside it stays. */
const places: { readonly [name: string]: (open: OpenZone) => Html | '' } = {
  head: headOf,
  look: (open) =>
    open.content.publishedAt
      ? html`<iframe id="wzFrame" title="The page as ${readerName(open)} sees it"></iframe>`
      : empty({ text: 'The page shows here once it is published.' }),
  reader: fromReader,
  count: ({ accounts }) => figure(accounts.length, 'muted'),
  accounts: accountRows,
  people: ({ zone }) => on._zvPpCard(zone),
  read: ({ zone }) => _zvWorkAcksHtml(zone),
  settings: settingsCard,
};

function frame({ id, demo }: OpenZone['zone']): Html {
  const part = (name: keyof typeof places): Html => html`<div data-wz="${name}"></div>`;
  const search = field({
    label: 'Add an account',
    bare: true,
    type: 'search',
    input: call('_wzFind', value),
    more: { id: 'wzFind', placeholder: 'Add an account…' },
  });
  const accounts = html`<section class="card" aria-label="Accounts"><header><h2>Accounts</h2>${part('count')}</header>${search}<div id="wzFound"></div><div class="wz-rows" data-wz="accounts"></div></section>`;
  return html`<div id="wzPage" data-zone="${id}">${part('head')}
    <div class="wz-panel"><section class="wz-look" data-wz="look"></section>
      <div class="wz-side">${part('reader')}
        ${!demo && accounts}
        ${part('people')}${part('read')}${parts.map(({ card: more }) => more?.(id))}${part('settings')}</div></div></div>`;
}

/** The page of the zone that is open, read once for each build: nothing but the preview needs it. */
const page: { build: unknown; payload?: Promise<ZonePayload | undefined> } = { build: '' };

function payloadOf(open: OpenZone): Promise<ZonePayload | undefined> {
  const { id, lens } = open.zone;
  // Colleagues publish on a manager's page too, at any time.
  const isShared = lens === 'manager';
  const build = isShared ? open : `${id} ${open.content.publishedAt}`;
  if (page.build === build && page.payload) return page.payload;
  page.build = build;
  page.payload = ask(getWorkZone, { id, ...(isShared && { asRead: '1' }) }).then((answer) => {
    if (answer.ok) return answer.content;
    page.build = '';
    return undefined;
  });
  return page.payload;
}

/** Only the page's own origin may have its payload, which holds every personal link. */
async function sendPage(): Promise<void> {
  const { open } = state;
  const payload = open && (await payloadOf(open));
  const [shown, address] = [byId<HTMLIFrameElement>('wzFrame'), URL.parse(open?.url ?? '')];
  if (payload && address && state.open?.zone.id === open.zone.id)
    shown?.contentWindow?.postMessage({ type: 'zv-room-preview', payload }, address.origin);
}
addEventListener('message', ({ source, data }: MessageEvent<{ type?: string } | null>) => {
  const shown = byId<HTMLIFrameElement>('wzFrame');
  if (!shown || source !== shown.contentWindow || data?.type !== 'zv-room-preview-ready') return;
  shown.dataset['ready'] = '';
  void sendPage();
});

/** The page draws exactly what was published. One that stands there already gets the new payload alone. */
function showPage(open: OpenZone): void {
  const shown = byId<HTMLIFrameElement>('wzFrame');
  const address = URL.parse(open.url);
  if (!shown || !address) return;
  const ref = readerRef(open);
  const src = `${address.origin}${address.pathname}?preview=1${ref && `&p=${encodeURIComponent(ref)}`}`;
  if (shown.dataset['page'] === src && shown.dataset['ready'] !== undefined) return void sendPage();
  delete shown.dataset['ready'];
  shown.dataset['page'] = src;
  const sendUnheard = (): unknown => shown.dataset['ready'] ?? sendPage();
  shown.onload = () => {
    for (const ms of sendAgainMs) setTimeout(sendUnheard, ms);
  };
  shown.src = `${src}&_=${Date.now()}`;
}

function draw(open: OpenZone, into: HTMLElement): void {
  state.open = open;
  if (into.querySelector<HTMLElement>('#wzPage')?.dataset['zone'] !== open.zone.id) {
    into.innerHTML = frame(open.zone).text;
    into.scrollTo({ top: 0 });
  }
  for (const place of into.querySelectorAll<HTMLElement>('[data-wz]')) rewrite(place, html`${places[place.dataset['wz']!]?.(open)}`);
  drawRowsInView(into);
  showPage(open);
  for (const { drawn } of parts) drawn?.(open);
}

let turn = 0;

/** `from` is the page from which it is opened: whoever went elsewhere meanwhile stays there. */
export async function open(id: string, from: string = shownPanel()): Promise<void> {
  const own = ++turn;
  const answer = await ask(getWorkZone, { id, brief: '1' });
  if (own !== turn || shownPanel() !== from) return;
  if (!answer.ok) {
    if (answer.error === 'not found') on._pruneRecentlyViewed('work_zone', [id]);
    return tell('error', 'Work Zone', answer.error || 'not found');
  }
  const place = revealPanel('work-zone');
  if (!place) return;
  draw(answer, place);
  const { zone } = answer;
  if (zone.name) on.trackRecentView({ type: 'work_zone', id: zone.id, label: zone.name, icon: 'users', entityLabel: 'Work Zone' });
}

/** Shows what is new of the open zone, such as what its reader sent. */
export async function follow(place: HTMLElement): Promise<void> {
  const before = state.open;
  if (!before) return;
  const [own, answer] = [turn, await ask(getWorkZone, { id: before.zone.id, brief: '1' })];
  const stamp = ({ zone, content, accounts, stillOpen }: OpenZone): string =>
    JSON.stringify([zone.updatedAt, content.publishedAt, accounts, stillOpen]);
  if (own === turn && answer.ok && stamp(answer) !== stamp(before)) draw(answer, place);
}

/** Draws the open zone anew, unless another was opened or the user went elsewhere. */
export async function reopen(id: string): Promise<void> {
  if (state.open?.zone.id === id && byId('wzPage')?.closest('.panel.active')) await open(id);
}
