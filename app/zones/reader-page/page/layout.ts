// The whole page, from its state.
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { SiteLook } from '#zones/looks/shared/site-look.ts';
import { renderBookingPage } from './acts/booking.ts';
import { chatPanel } from './acts/chat.ts';
import { roomExportMenu } from './acts/export.ts';
import { _whoChipFill, identDialog } from './acts/identity.ts';
import { planStrip } from './acts/plan.ts';
import { requestCard, requestDialog } from './acts/requests.ts';
import { subscribeCard, takeHomeButtons, takeHomeDialogs } from './acts/subscribe.ts';
import { act } from './base/act.ts';
import { fullDay, monthAndDay } from './base/dates.ts';
import { _linkify, button, card, chip, dotted, isWeb, line, outLink, portrait, type Content, type Markup } from './base/markup.ts';
import { blocksOf, rowsShown } from './base/shown.ts';
import { nothingDrawn, zone } from './base/state.ts';
import { renderBlocks } from './cards/blocks.ts';
import { highlightsBanner } from './cards/highlights.ts';
import { contactsFooter } from './cards/people.ts';
import { renderGoal } from './cards/summaries.ts';
import { closedScreen } from './entrance.ts';
import { customerPanes, isForCustomer, isQuestionnaire, type Arrangement, type Pane } from './sections.ts';
import { wzAsideFor, wzPages } from './work/pages.ts';

function previewBar(): Html {
  const whose = zone.VIEWER?.name ? `exactly what ${zone.VIEWER.name} sees` : 'the shared link (no per-person targeting)';
  return html`<p class="zp-preview-bar">Preview — ${whose}. Nothing here is live.</p>`;
}

function topBar(payload: ZonePayload): Html {
  const { title, sharedBy, booking } = payload;
  const live = zone.live > 1 && html`<span class="zp-live" title="People with this zone open right now">${zone.live} here now</span>`;
  return html`<header class="zp-top">
    <b class="zp-org">${dotted(sharedBy?.company || booking?.org, title && html`<span>${title}</span>`)}</b>
    ${!booking && !isQuestionnaire(payload) && html`<div class="zp-row">${live}${_whoChipFill()}${takeHomeButtons()}${roomExportMenu()}</div>`}
  </header>`;
}

/** The page may be dressed like the seller's site or like the customer's, whose logo then stands for that side. */
function logosOf({ sharedBy, companyName, logoMine, logoTheirs, siteLook }: ZonePayload): Markup[] {
  const { logo, name, from = '' } = (siteLook as SiteLook | undefined) ?? {};
  const ownDomain = sharedBy?.email?.split('@')[1]?.toLowerCase();
  const isOwnSite = ownDomain !== undefined && from.includes(ownDomain);
  const ofSite = portrait(logo, 'zp-logo', name);
  return [
    portrait(logoMine, 'zp-logo', sharedBy?.company) || (isOwnSite ? ofSite : ''),
    portrait(logoTheirs, 'zp-logo', companyName) || (isOwnSite ? '' : ofSite),
  ];
}

function band(payload: ZonePayload): Html {
  const { title, sharedBy, companyName, publishedAt, work, team } = payload;
  const logos = !work && logosOf(payload);
  const others = work && team ? team.length - 1 : 0;
  const whose = sharedBy?.name && `Shared by ${sharedBy.name}${others > 0 ? ` and ${counted(others, 'colleague')}` : ''}`;
  const status = dotted(whose, fullDay(publishedAt) && `Updated ${fullDay(publishedAt)}`);
  const chips = [
    work?.demo && 'An example: its reps and deals are made up',
    !work && companyName !== title && companyName,
    zone.VIEWER?.name && `For ${zone.VIEWER.name}`,
  ].map((words) => words && chip(words));
  return html`<section class="zp-band"><div class="zp-wrap">
    <div class="zp-title">
      <div><p class="zp-label">Shared workspace</p><h1>${title || 'Shared workspace'}</h1><p class="zp-note">${status}</p><div class="zp-row">${chips}</div></div>
      <div class="zp-row">${logos}</div>
    </div>
    ${highlightsBanner()}${isForCustomer(payload) && planStrip(payload, renderGoal(payload))}
  </div></section>`;
}

function updatesCard(payload: ZonePayload): Markup {
  const posted = rowsShown(payload, 'updates')?.flatMap(({ label = '' }) => {
    const [, at, text = label] = /^(\d{4}-\d\d-\d\d) ·(.*)/s.exec(label) ?? [];
    // A line that was begun and left holds its day alone.
    return text.trim() ? { at, text: text.trim() } : [];
  });
  const updates = posted ?? payload.updates ?? [];
  return card(
    'Recent updates',
    updates.map(({ at, text }) => line(html`<span class="zp-lines">${_linkify(text)}</span>`, monthAndDay(at))),
  );
}

export function zrAside(payload: ZonePayload): Html {
  const people = wzAsideFor(zone.active) || contactsFooter(payload);
  const own = renderBlocks(blocksOf(payload).filter(({ col }) => col === 'side'));
  return html`<aside class="zp-aside"><h2 class="zp-unseen">People and updates</h2>${people}${updatesCard(payload)}${own}${!isQuestionnaire(payload) && [requestCard(), subscribeCard()]}</aside>`;
}

const badge = (count?: number): Content => count !== undefined && html`<span class="zp-count">${count}</span>`;

function foldedSection({ key, label, count, body }: Pane): Html {
  const isOpen = zone.open?.has(key) ?? false;
  return html`<section class="zp-pane" data-pane="${key}" data-key="${key}">
    <h2>${button([html`<span>${label}</span>`, badge(count)], act('zrToggle', key), { class: 'zp-pane-head', 'aria-expanded': String(isOpen) })}</h2>
    <div class="zp-pane-body"${attributes({ hidden: !isOpen })}>${body()}</div>
  </section>`;
}

/** The sections as they were last drawn. */
let lastKeys: string[] = [];

/** A section that gets another name, or gives way to another, while it is read: what stands in its place is open as it was. */
function followNames(keys: string[]): void {
  for (const [at, key] of lastKeys.entries()) {
    const now = keys[at];
    if (!now || keys.includes(key) || lastKeys.includes(now)) continue;
    if (zone.open?.delete(key)) zone.open.add(now);
    for (const place of ['active', 'inView'] as const) if (zone[place] === key) zone[place] = now;
  }
  lastKeys = keys;
}

function folds(payload: ZonePayload): Arrangement {
  const panes = customerPanes(payload);
  followNames(panes.map(({ key }) => key));
  const first = panes[0]?.key ?? '';
  zone.drawn.panes = panes;
  // The builder's preview shows every edit; a reader begins with the first section.
  if (zone.PREVIEW && !zone.active) zone.open = new Set(panes.map(({ key }) => key));
  zone.open ??= new Set([first]);
  zone.inView ||= first;
  return { tabs: panes, lit: zone.inView, content: panes.map(foldedSection) };
}

export function zrScaffold(payload: ZonePayload): Html {
  const { tabs, lit, content } = payload.work ? wzPages(payload) : folds(payload);
  const rail = tabs.map(({ key, label, count }) =>
    button([html`<span>${label}</span>`, badge(count)], act('switchTab', key), {
      class: 'zp-tab',
      'data-tab': key,
      'data-key': key,
      'aria-current': String(key === lit),
    }),
  );
  return html`${band(payload)}<div class="zp-body zp-wrap">
    <div class="zp-left"><nav class="zp-rail" aria-label="Sections">${rail}</nav>${zrAside(payload)}</div>
    <main id="zrPanes">${content}</main>
  </div>${chatPanel(payload)}${requestDialog()}${takeHomeDialogs()}${identDialog()}`;
}

function footer({ privacyPolicy, privacyUrl, privacyLabel }: ZonePayload): Html {
  const zonesPage = `${location.origin}/zones?utm_source=zone_footer&utm_medium=referral&utm_campaign=zones`;
  const credit = html`Made with ${outLink(zonesPage, 'zovira')} by ${outLink(zonesPage, 'Quorvel')}`;
  const privacy = isWeb(privacyUrl) && outLink(privacyUrl, privacyLabel || 'Privacy');
  const notice = privacyPolicy?.trim() && html`<p class="zp-lines">${_linkify(privacyPolicy.trim())}</p>`;
  return html`<footer class="zp-foot">${notice}${dotted(credit, privacy, outLink(zonesPage, 'Want a workspace like this for your own deals? →'))}</footer>`;
}

export function render(): Html {
  const payload = zone.PAYLOAD;
  zone.drawn = nothingDrawn();
  if (zone.refusal || !payload) return closedScreen(zone.refusal ?? { gone: true });
  return html`${zone.PREVIEW && previewBar()}${topBar(payload)}${payload.booking ? renderBookingPage(payload) : zrScaffold(payload)}${footer(payload)}`;
}
