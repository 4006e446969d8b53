import { call, type Handlers, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { empty, pill, row, toggle, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { holdsWords, wordsIn } from '#day/start/shared/holds-words.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import type { SellerHome } from '../../shared/start-routes.ts';

type Context = ReturnType<Handlers['_zvsWizCtx']>;
export const stage = (): Context => on._zvsWizCtx();

/** The view on the stage when it is of that name. */
export function current<State extends ViewState>(view: State['view']): State | undefined {
  const { cur } = stage().ST;
  return cur?.view === view ? (cur as State) : undefined;
}

/** Draws a state after a wait, if the user is still there. */
export function drawn<State extends ViewState>(state: State, change: Partial<State> = {}): void {
  const moves = 'step' in change;
  Object.assign(state, change);
  if (stage().ST.cur !== state) return;
  stage().render();
  if (moves) stage().stage()?.scrollTo(0, 0);
}

/** Shows that something is being read; the answer takes its place. */
export function waiting(said: string): ViewState {
  const at = stage();
  at.setBusy(true);
  if (at.ST.cur?.view !== 'loading') at.show({ view: 'loading', said });
  return at.ST.cur!;
}

/** The id of the one home that typed words name, by its address or its seller. */
export function homeNamed(homes: readonly SellerHome[], typed: string): string {
  const words = wordsIn(typed);
  const named = homes.filter(({ addr, town, seller }) => holdsWords([addr, town, seller?.name].join(' '), words));
  return words.length > 0 && named.length === 1 ? named[0]!.id : '';
}

/** The homes that a walkthrough may be about; a failed read can be tried again. */
export function homeRows(homes: readonly SellerHome[], pick: (home: SellerHome) => Call, unread: string | undefined, again: Call): Html {
  if (unread !== undefined) return empty({ text: unread, action: tryAgain(again), alert: true });
  const one = (home: SellerHome): Html => {
    const { addr, town, price, status, thumb, mine, page } = home;
    return row({
      mark: stage().picture(thumb),
      title: html`<span class="cut">${addr}</span> ${page?.live && pill('Page is live', 'green')}`,
      detail: [town, status, mine && 'Yours'].filter(Boolean).join(' · '),
      figure: price,
      press: pick(home),
    });
  };
  return homes.length > 0 ? lateRows(homes, one, 14) : empty({ text: 'No home on your list fits here.' });
}

/** An option that is on or off: a title, a line about it, and the switch. */
export function option(title: string, about: string, isOn: boolean, change: Call, isOff = false): Html {
  if (!about) return toggle({ label: title, checked: isOn, change, disabled: isOff });
  const own = { type: 'checkbox', role: 'switch', class: 'switch', checked: isOn, disabled: isOff, onchange: change };
  return html`<label class="field toggle"><span class="grow">${title} <small class="muted">${about}</small></span><input${attributes(own)} /></label>`;
}

export const longDay = (day: string): string =>
  day ? new Date(`${day}T12:00`).toLocaleDateString(undefined, { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' }) : '';

export function backHome(): Html {
  return on._zvsWizKit.btn(stage(), 'Back to Start', call('_zvsHome'));
}
