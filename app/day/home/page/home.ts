import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { keep, kept } from '#core/page/kept.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import { completePage } from '#core/page/whole-page.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { bookState } from '../shared/book-state.ts';
import { showNext } from './next.ts';
import { giveRoom, keepRoom } from './room.ts';
import { openSidePanels, sidePanel } from './side-panel.ts';
import type { Side } from './side-widths.ts';

function cardPanel(side: Side, title: string, first?: Html): Html {
  const [zone, small] = [`dashboard-${side}`, true];
  const add = call('_dpAddMenu', element, zone);
  const head = html`<h2 class="cut grow">${title}</h2>
    ${iconButton({ label: 'Add a card', icon: 'plus', small, press: add, more: { 'data-unlocked': '' } })}
    ${iconButton({ label: 'Lock this panel', icon: 'unlock', small, press: call('_dpToggleLock', side), more: { 'data-lock': '' } })}
    ${iconButton({ label: 'Collapse this panel', icon: side, small, press: call('_dpToggleCollapse', side) })}`;
  const invitation = html`<button type="button" class="dp-invite" data-unlocked onclick="${add}">${icon('plus', 's')}Add a card</button>`;
  return sidePanel(side, head, html`${first}<div data-zone="${zone}"></div>${invitation}`);
}

/** Places for small widgets; what they hold is drawn by the dashboards. */
function slots(look: 'pair' | 'column', ...indexes: number[]): Html {
  return html`<div class="dash-slots ${look}">${indexes.map((index) => html`<div class="dash-slot" id="dashSlot${index}"></div>`)}</div>`;
}

function homeHtml(): Html {
  return html`<div id="dashSysMsgSlot"></div><div id="dashCenter">
    ${cardPanel('left', 'Recently viewed', html`<div class="dash-rv-live"></div>${slots('column', 0, 1, 2, 3)}`)}
    <div id="dashMain">
      ${slots('pair', 8, 9)}
      <h1 id="dashHeroHead"><button type="button" id="dashHeroLogo" title="Shared Activities" disabled onclick="${call('_heroLogoClick')}">${icon('logo')}<span id="dashSharedBadge" class="num" hidden></span></button>What are you working on?</h1>
      ${on._dashChatHtml()}
      <div id="dashHotList" hidden></div>
      <div id="dashPinned" data-zone="dashboard"></div>
      <div id="zvGuideSlot"></div>
      <div id="dashNext"></div>
      <details id="dashSummary" ontoggle="${call('_dashLoadSummary')}"><summary>The book at a glance</summary><div id="dashSummaryBody"></div></details>
      <div id="dashBottomRow">${slots('pair', 10, 11)}</div>
      <button type="button" id="dashBottomToggle" onclick="${call('_dashToggleBottomRow')}"><span id="dashBottomToggleLabel">Hide bottom slots</span> <span id="dashBottomToggleCaret">▾</span></button>
    </div>
    ${cardPanel('right', 'Pinned', slots('column', 4, 5, 6, 7))}
  </div>`;
}

const mainOf = (place: HTMLElement): HTMLElement => place.querySelector<HTMLElement>('#dashMain')!;

/** Draws the page once: what stands on it, the chat above all, may be in use elsewhere. */
export function openHome(place: HTMLElement): void {
  if (!place.childElementCount) {
    place.innerHTML = homeHtml().text;
    keepRoom(mainOf(place));
    openSidePanels();
    on.renderQuickActions();
    on._zvChatSetInputMode();
  }
  on.renderRecentlyViewed();
  const next = refreshNext();
  if (!place.classList.contains('active')) return;
  // A start page that did not come takes nothing else along.
  void Promise.allSettled([on._zvsShown()]);
  void Promise.allSettled([next, on.loadSummary()]).then(() => giveRoom(mainOf(place)));
}

async function refreshNext(): Promise<void> {
  const next = document.getElementById('dashNext');
  if (next) await showNext(next);
  // The guide may be missing without harm to the page.
  await Promise.allSettled([on._zvGuidePaint()]);
}

export async function refreshHome(_place: HTMLElement, changed: Set<string>): Promise<void> {
  if (touches(changed, ['home_cards'])) void on._dashLoadPinned();
  if (touches(changed, ['contact', 'lead'])) void on._dashLoadHot();
  if (touches(changed, ['contact', 'company', 'opportunity', 'scheduled_email'])) on._dashFollowBook();
  await refreshNext();
}

/** A book that holds nobody yet has no brief, and who went elsewhere or began something meanwhile stays there. */
async function openFromHere(open: () => unknown, hasBegun: () => boolean): Promise<void> {
  const book = await ask(bookState, {});
  if (!book.ok || book.empty) return;
  await completePage();
  if (shownPanel() === 'summary' && !hasBegun()) open();
}

/** Whether the user has typed or pressed something from now on. */
function watchForWork(): () => boolean {
  let hasBegun = false;
  const begin = ({ type, target }: Event): void => {
    hasBegun ||= type === 'input' || (target instanceof Element && target.closest('button, a, input, textarea') !== null);
  };
  for (const type of ['input', 'click']) document.addEventListener(type, begin, { capture: true, signal: AbortSignal.timeout(60_000) });
  return () => hasBegun;
}

/** Opens the brief of this time of day, once, and only in the main window. */
function openBriefOnce(): void {
  const now = new Date();
  const isLate = now.getHours() >= 15;
  const flag = isLate ? 'zovira_wrap_shown' : now.getHours() >= 12 ? 'zovira_midday_shown' : 'zovira_brief_shown';
  const open = isLate ? on._wrapOpen : on._briefOpen;
  if (on._zvWinFrame || on._zvSplitFrame || kept(flag) === localDay(now)) return;
  keep(flag, localDay(now));
  const hasBegun = watchForWork();
  setTimeout(() => openFromHere(open, hasBegun), 700);
}

/** Fills the home page. No step waits for another, or fails with it. */
export async function loadSummary(): Promise<void> {
  const steps = [
    on._renderSystemMessage,
    on._dashLoadPinned,
    on._dashLoadSlots,
    on._dashLoadHot,
    on._dashLoadSummary,
    on._dashChatCtxInit,
    on._zvSignalsInit,
    openBriefOnce,
    on._dashStartAutoRefresh,
  ];
  for (const step of await Promise.allSettled(steps.map(async (run) => run?.())))
    if (step.status === 'rejected') console.warn('[home]', step.reason);
}
