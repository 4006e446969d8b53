/** The setup guide: a new user is led through the setup by the assistant, and a bar on the first page shows how far they are. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, figure, iconButton, progress } from '#core/page/kit.ts';
import { followPages, shownPanel } from '#core/page/panels.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { setupState, type SetupState } from '#frame/help/shared/docs.ts';
import { guideRequest } from '../shared/first-run.ts';

const hiddenKey = 'zovira_guide_hidden';
const freshMs = 60_000;

/** The last state that was read, and when. */
export let _zvGuideState: (SetupState & { _at: number }) | undefined;

// Much of the setup is done on other pages: whoever comes back from one sees how far they are now.
followPages(() => {
  if (shownPanel() !== 'summary' && !_zvGuideState?.complete) _zvGuideState = undefined;
});

/** Starts the guide once for each install. A window for one page or record is never a first run. */
export async function _maybeStartTour(): Promise<void> {
  if (on._zvWinFrame || on._zvInboxFrame || on._zvSplitFrame) return;
  const config = await ask(readConfig, {});
  if ('error' in config || config.tourSeen) return;
  // It can be taken up again at any time, so it counts as seen before it opens.
  void ask(writeConfig, { tourSeen: true });
  setTimeout(() => void _zvGuideOpen(guideRequest), 900);
}

/** Puts a question about the setup to the assistant, in the user's own words. */
export async function _zvGuideOpen(question: string = ''): Promise<void> {
  const text = question.trim() || 'Walk me through setting up zovira — what should I do first?';
  // On the start page what is typed would be read as a request; this is meant for the assistant.
  if (document.getElementById('zvStartStage') && on._zvChatHomeShowing()) return on._zvsAi(text);
  try {
    if (!on._zvChatHomeShowing()) on._zvChatOpen();
  } catch (error) {
    return console.warn('[guide]', error);
  }
  await on._dashQuick(text);
}

/** Goes on with the setup: with the assistant, or on the next step's own screen while no AI is there to talk. */
export async function _zvGuideGo(): Promise<void> {
  const { talks, next } = (await _zvGuideFetch(true)) ?? {};
  if (!talks && next?.open) await on._zvsWizOpen(next.open);
  else if (!talks && next?.at) on._handleCmdNavigation(next.at);
  else await _zvGuideOpen('What should I set up next?');
}

export async function _zvGuideFetch(force: boolean = false): Promise<SetupState | undefined> {
  if (!force && _zvGuideState && Date.now() - _zvGuideState._at < freshMs) return _zvGuideState;
  const state = await ask(setupState, {});
  if (!state.ok) return undefined;
  _zvGuideState = { ...state, _at: Date.now() };
  on._dashFollowSetup(state);
  return _zvGuideState;
}

export function _zvGuideBarHtml(state?: SetupState): string {
  if (!state?.steps || state.complete) return '';
  const { done, total, next } = state;
  return html`<div id="zvGuideBar">
    ${figure(`${done}/${total}`)}
    <div>${progress('How much is set up', done / total)}<small class="cut">Next: ${next?.title}</small></div>
    ${button({ label: 'Continue', kind: 'primary', small: true, press: call('_zvGuideGo') })}
    ${iconButton({ label: 'Hide this until next time you open the app', icon: 'close', small: true, press: call('_zvGuideHide') })}
  </div>`.text;
}

/** Draws the bar into its place on a page; a failed read leaves there what was there. */
export async function _zvGuidePaint(hostId: string = 'zvGuideSlot'): Promise<void> {
  if (kept(hiddenKey, 'sessionStorage') === '1' || !document.getElementById(hostId)) return;
  const state = await _zvGuideFetch();
  const host = document.getElementById(hostId);
  if (state && host) rewrite(host, trusted(_zvGuideBarHtml(state)));
}

export function _zvGuideHide(): void {
  keep(hiddenKey, '1', 'sessionStorage');
  for (const bar of document.querySelectorAll('#zvGuideBar')) bar.remove();
}

/** Something was set up: what shows how far that is reads it again. */
export async function setupChanged(): Promise<void> {
  void on._zvsNeedsRefresh();
  await _zvGuideFetch(true);
  await Promise.all([_zvGuidePaint(), _zvGuidePaint('zvStartGuide')]);
}
