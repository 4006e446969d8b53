// The owner's view of one Work Zone: the page as its reader sees it, and all that is done to it.
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, iconButton, pageHead, pill, row, select } from '#core/page/kit.ts';
import { revealPanel } from '#core/page/panels.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _roomPreviewUrl, personalLink } from '#zones/hub/shared/addresses.ts';
import { getWorkZone, type OpenZone } from '../../shared/routes.ts';
import { notifyOf } from '../../shared/rules.ts';
import { byId, tell } from '../tell.ts';
import { _zvWorkAcksHtml, fromReader } from './from-reader.ts';
import { parts, readerName, state } from './state.ts';

const sendAgainMs = [500, 1500, 3000];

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

function accountsCard(open: OpenZone): Html {
  const { accounts } = open;
  const search = field({
    label: 'Add an account',
    bare: true,
    type: 'search',
    input: call('_wzFind', value),
    more: { id: 'wzFind', placeholder: 'Add an account…' },
  });
  return card({
    title: 'Accounts',
    count: accounts.length,
    body: html`${search}<div id="wzFound"></div>
      <div class="wz-rows">${accounts.length ? accounts.map((one) => accountRow(one, open)) : empty({ text: 'No accounts yet.' })}</div>`,
  });
}

function settingsCard({ zone, live }: OpenZone): Html {
  const choices = [
    { value: 'updates', label: 'An email when something changes' },
    { value: 'daily', label: 'One email a day' },
    { value: 'off', label: 'No update emails' },
  ];
  const mails = zone.demo
    ? html`<p class="hint">The demonstration page never mails anybody.</p>`
    : select({ label: `Emails to ${readerName({ zone })}`, value: notifyOf(zone), choices, change: call('_wzNotify', value) });
  return card({
    title: 'This page',
    body: html`${mails}
      <div class="wz-foot">${button({ label: 'Your Slack profile', icon: 'message', small: true, press: call('_wzSlack'), more: { title: 'Shown on all your pages' } })}<span class="grow"></span>
      ${live && button({ label: 'Unpublish', small: true, kind: 'danger', press: call('_wzUnpublish') })}</div>`,
  });
}

function draw(open: OpenZone): Html {
  const { zone, live, url } = open;
  const ref = readerRef(open);
  const actions = html`${live && url && button({ label: 'Copy link', icon: 'copy', press: call('_wzLink') })}
    ${live && button({ label: 'Send the invite', icon: 'send', press: call('_wzInvite') })}
    ${button({ label: live ? 'Update now' : 'Publish', kind: 'primary', press: call('_wzUpdate') })}`;
  const stands = live
    ? html`${pill('LIVE', 'green')} <span class="muted">for ${zone.name || zone.email}, updated ${nearDay(zone.publishedAt)}</span>`
    : html`${pill('NOT PUBLISHED', 'muted')} <span class="muted">for ${zone.name || zone.email}</span>`;
  const link = url && _roomPreviewUrl(ref ? personalLink(url, ref) : `${url}${url.includes('?') ? '&' : '?'}`, open.previewKey);
  const page = open.content.blocks
    ? html`<iframe id="wzFrame" title="The page as ${readerName(open)} sees it"></iframe>`
    : empty({ text: 'The page shows here once it is published.' });
  return html`<div id="wzPage" data-zone="${zone.id}">${pageHead({ title: zone.pageTitle, actions })}
    <p class="wz-stands">${stands}<span class="grow"></span>${live && html`<a class="btn small" href="${link}" target="_blank" rel="noopener noreferrer">Open the live page</a>`}</p>
    <div class="wz-panel"><section class="wz-look">${page}</section>
      <div class="wz-side">${fromReader(open)}${accountsCard(open)}${on._zvPpCard(zone)}${_zvWorkAcksHtml(zone)}${parts.map(({ card: more }) => more?.(open))}${settingsCard(open)}</div></div></div>`;
}

/** The page draws exactly what was published. Its payload holds every personal link, so it goes to that page's origin alone. */
function showPage(open: OpenZone): void {
  const frame = byId<HTMLIFrameElement>('wzFrame');
  const address = URL.parse(open.url);
  if (!frame || !address) return;
  const ref = readerRef(open);
  const send = (): void => {
    if (frame.isConnected && state.open === open)
      frame.contentWindow?.postMessage({ type: 'zv-room-preview', payload: open.content }, address.origin);
  };
  frame.addEventListener('load', () => {
    send();
    for (const ms of sendAgainMs) setTimeout(send, ms);
  });
  frame.src = `${address.origin}${address.pathname}?preview=1&_=${Date.now()}${ref && `&p=${encodeURIComponent(ref)}`}`;
}

export async function open(id: string): Promise<void> {
  const answer = await ask(getWorkZone, { id });
  if (!answer.ok) return tell('error', 'Work Zone', answer.error || 'not found');
  state.open = answer;
  const place = revealPanel('work-zone');
  if (!place) return;
  const before = place.scrollTop;
  const isSame = place.querySelector<HTMLElement>('#wzPage')?.dataset['zone'] === id;
  place.innerHTML = draw(answer).text;
  showPage(answer);
  for (const { drawn } of parts) drawn?.(answer);
  if (isSame) place.scrollTo({ top: before });
  const { zone } = answer;
  if (zone.name) on.trackRecentView({ type: 'work_zone', id: zone.id, label: zone.name, icon: 'users', entityLabel: 'Work Zone' });
}

/** Draws the open zone anew, unless another was opened or the user went elsewhere. */
export async function reopen(id: string): Promise<void> {
  if (state.open?.zone.id === id && byId('wzPage')?.closest('.panel.active')) await open(id);
}
