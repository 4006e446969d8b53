import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, icon, sectionHead } from '#core/page/kit.ts';
import { followPages, touches } from '#core/page/panels.ts';
import { _zvStartOneLine } from '../../shared/one-line.ts';
import { type BasicsTile, startHome } from '../../shared/home.ts';
import { focusBox } from '../box/hint.ts';
import { paintHello } from '../box/signal.ts';
import type { ViewState } from '../../shared/view.ts';
import { isShown } from '../stage/stage.ts';
import { addView, ST } from '../stage/state.ts';
import { adoptBlocks, layoutSwitch, paintBlocks, showsBlocks } from '../blocks/blocks.ts';
import { drawChips } from '../stage/chips.ts';
import { drawHomeAgain, freshMs, loadNeeds, needs, outdateNeeds } from './needs.ts';
import { iconOf, metricBoxes, recentChips, recents, todayRows } from './pieces.ts';
import { walkthroughGroups } from './walkthroughs.ts';

const usual: readonly BasicsTile[] = [
  { k: 'today', icon: 'calendar', title: 'Your day', sub: 'Meetings, tasks and emails going out', ask: 'what’s my day look like' },
  { k: 'find', icon: 'search', title: 'Find someone', sub: 'A contact and their summary', focus: 'bring up ' },
];
export const basics = (): readonly BasicsTile[] => ST.pack?.basics ?? usual;

export async function _zvsPick(list: 'basics', at: number): Promise<void> {
  const tile = { basics: basics() }[list][at];
  if (tile?.ask) await on._zvsAsk(tile.ask);
  else if (tile?.focus) on._zvsFocus(tile.focus);
}

/** The list of open deals has a page of its own; a creator's brand deals are other records. The day stands on this page already. */
function doRow(): Html {
  const one = ({ k, icon: name, title, sub }: BasicsTile, at: number): Html | '' => {
    if (k === 'today') return '';
    const press = k === 'list' && /^(?:open )?deals$/i.test(title) ? call('goPanel', 'pipeline') : call('_zvsPick', 'basics', at);
    return html`<button type="button" class="btn line" title="${sub}" onclick="${press}">${iconOf(name, 'right')}${title}</button>`;
  };
  return html`<div class="zvs-do">${basics().map(one)}</div>`;
}

/** How the page looks, and the way back to the one before it. */
function pageEnd(): Html {
  return html`<div class="zvs-end">${layoutSwitch()}${button({ label: 'Switch to the classic dashboard', small: true, kind: 'quiet', press: call('_zvsStartOff') })}</div>`;
}

/** The records that were opened last, as the page shows them. */
let shownRecents = '';

function homeView(): Html {
  const today = ST.home?.today;
  const records = recents();
  shownRecents = JSON.stringify(records);
  const day = button({ label: 'See your day', small: true, press: call('_zvsChip', 'today') });
  return html`<div class="zvh">
    <div id="zvStartGuide"></div>
    ${today && metricBoxes(_zvStartOneLine(today.metrics))}
    ${needs()}${doRow()}
    ${today && today.items.length > 0 && card({ title: 'Today', actions: day, body: todayRows(today.items) })}
    ${walkthroughGroups(ST.pack?.howto ?? [])}
    ${records.length > 0 && html`${sectionHead({ title: 'Pick up where you left off' })}${recentChips(records)}`}
    ${pageEnd()}
  </div>`;
}

let drawnFrom = '';
let [readAt, reads] = [0, 0];

/** Reads the day and what the user's work means for this page; a failed read leaves what was there. */
export async function loadHome(): Promise<void> {
  readAt = Date.now();
  const own = ++reads;
  const answer = await ask(startHome, {});
  if (!answer.ok || own !== reads) return;
  Object.assign(ST, { home: answer, pack: answer.pack, listingsOn: answer.listingsOn });
  const now = JSON.stringify(answer);
  if (now === drawnFrom) return;
  drawnFrom = now;
  drawHomeAgain();
  paintBlocks();
  drawChips();
}

function readWhatIsOld(): void {
  void loadNeeds();
  if (Date.now() - readAt > freshMs) void loadHome();
}

/** The home page follows what is written in any window. Mail comes in all the time: it is looked at once a minute. */
export function followHome(changed: Set<string>): void {
  if (touches(changed, ['activity', 'automation_pending', 'prospect_room', 'relay_bounce', 'entity_def'])) {
    readAt = 0;
    outdateNeeds();
  }
  if (isShown() && ST.cur?.view === 'home') readWhatIsOld();
}
// What was settled on another page, such as the last reply, waits no more when one comes back.
followPages(() => {
  outdateNeeds();
  if (!isShown() || ST.cur?.view !== 'home') return;
  if (!showsBlocks() && JSON.stringify(recents()) !== shownRecents) drawHomeAgain();
  readWhatIsOld();
});
// Whoever comes back in the morning finds that day.
addEventListener('focus', () => followHome(new Set()));

/** The product's name and what it stands for. */
function helloHtml(): Html {
  return html`<button type="button" id="zvsHello" title="zovira" onclick="${call('_zvsHelloGo')}">${icon('logo')}<b>zovira</b><span class="muted">Quorvel.</span></button>`;
}

/** Stands above the chat box of the home page. */
function placeHello(): void {
  const bar = document.getElementById('zvStartBar');
  if (bar && !document.getElementById('zvsHello')) bar.insertAdjacentHTML('afterbegin', helloHtml().text);
}

let shown: ViewState | undefined;

addView('home', {
  draw: () => (showsBlocks() ? html`<div id="zvsBlocksHost"></div>${pageEnd()}` : homeView()),
  after(state) {
    if (showsBlocks()) adoptBlocks(document.getElementById('zvsBlocksHost'));
    placeHello();
    paintHello();
    if (state !== shown) focusBox();
    shown = state;
    readWhatIsOld();
    void on._zvGuidePaint('zvStartGuide');
  },
});
