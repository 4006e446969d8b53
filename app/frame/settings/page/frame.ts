import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { empty, pageHead, tabs, tryAgain } from '#core/page/kit.ts';
import { settingsCards, settingsTabs, type SettingsCard, type SettingsTab } from '#core/page/settings-cards.ts';
import { showTogether } from '#core/page/show-together.ts';
import { countAsDrawn, rememberTyped } from '#core/page/typed-lines.ts';
import { _CFG_SUBS, listSubs } from './subs.ts';

const hereKey = 'zovira_settings_at';
/** Where the user is; Settings opens there again, also after the page was loaded anew, as each unlocking does. */
const here: { tab: SettingsTab; sub: string } = { tab: 'me', sub: '', ...JSON.parse(kept(hereKey, 'sessionStorage') || '{}') };

interface Place {
  card: SettingsCard;
  /** Resolves when the card stands; absent before its tab is first opened. */
  drawn?: Promise<unknown>;
  /** Puts back what was typed in it when Settings was left, and not saved. */
  typeAgain?(redrawn: HTMLElement): void;
}
const places = new Map<HTMLElement, Place>();
/** Each card takes as many of the grid's low rows as it is high: the next one then follows in the shortest column. */
const heights = new ResizeObserver((seen) => {
  for (const { target, contentRect } of seen) (target as HTMLElement).style.gridRowEnd = `span ${Math.ceil((contentRect.height + 20) / 4)}`;
});

function offeredTabs(): SettingsTab[] {
  const used = new Set(settingsCards().map(({ tab }) => tab));
  return (Object.keys(settingsTabs) as SettingsTab[]).filter((tab) => used.has(tab));
}

/** Draws the page with the tab where the user was. Its cards read the settings anew. */
export async function openSettings(place: HTMLElement): Promise<void> {
  const typed = new Map([...places].map(([element, { card, drawn, typeAgain }]) => [card, drawn ? rememberTyped(element) : typeAgain]));
  place.innerHTML = html`${pageHead({ title: 'Settings' })}
    <div id="cfgTabs"></div>
    <div id="cfgSubTabs" role="tablist" aria-label="Pages" hidden></div>
    <div id="cfgCards"></div>`.text;
  places.clear();
  for (const card of settingsCards()) {
    const made = document.createElement('div');
    Object.assign(made.dataset, { cfgTab: card.tab, cfgCard: card.label, ...(card.sub && { cfgSub: card.sub }) });
    made.hidden = true;
    place.querySelector('#cfgCards')?.append(made);
    heights.observe(made);
    places.set(made, { card, typeAgain: typed.get(card) });
  }
  const drawn = _cfgSub(here.tab, here.sub);
  // Whoever came by keyboard goes on from the tabs.
  if (document.activeElement === document.body) place.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
  await drawn;
}

/** Writes tabs anew; the focus stays on the one that was pressed. */
function redraw(strip: HTMLElement, content: Html | ''): void {
  const hadFocus = strip.contains(document.activeElement);
  strip.innerHTML = content ? content.text : '';
  if (hadFocus) strip.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
}

export function switchConfigTab(tab: string): Promise<void> {
  return _cfgSub(tab, '');
}

/** Opens a tab at one of its pages, or at its first; a tab that has nothing to show leaves the page as it is. */
export async function _cfgSub(tab: string, sub: string): Promise<void> {
  listSubs();
  const offered = offeredTabs();
  const found = offered.find((key) => key === tab);
  if (!found) return;
  const subs = _CFG_SUBS[tab]?.subs.map(([key]) => key) ?? [];
  Object.assign(here, { tab: found, sub: subs.includes(sub) ? sub : (subs[0] ?? '') });
  keep(hereKey, JSON.stringify(here), 'sessionStorage');
  const strip = document.getElementById('cfgTabs');
  const given = offered.map((key) => ({ key, label: settingsTabs[key] }));
  if (strip) redraw(strip, tabs({ label: 'Settings', tabs: given, on: tab, press: (key) => call('switchConfigTab', key) }));
  _cfgSubRender(tab, here.sub);
  const cards = cardsInView();
  const isNew = cards.some(([, place]) => !place.drawn);
  const drawn = Promise.all(cards.map(([element, place]) => draw(element, place)));
  if (isNew) void showTogether(document.getElementById('cfgCards'), drawn);
  await drawn;
}

export function _cfgSubRender(tab: string, sub: string): void {
  const strip = document.getElementById('cfgSubTabs');
  if (!strip) return;
  const { subs = [] } = _CFG_SUBS[tab] ?? {};
  const one = ([key, label]: [string, string]): Html => {
    const isOn = key === sub;
    const own = {
      type: 'button',
      role: 'tab',
      class: isOn ? 'ed-page-tab ed-tab-on' : 'ed-page-tab',
      'aria-selected': String(isOn),
      tabindex: isOn ? 0 : -1,
    };
    return html`<button${attributes({ ...own, 'data-cfg-subtab': key, onclick: call('_cfgSub', tab, key) })}>${label}</button>`;
  };
  redraw(strip, subs.length ? html`${subs.map(one)}` : '');
  strip.hidden = !subs.length;
}

/** Gives the places in view. A card that an industry pack keeps back stays hidden on every tab. */
function cardsInView(): [HTMLElement, Place][] {
  for (const element of places.keys()) {
    const { cfgTab, cfgSub, packOff } = element.dataset;
    element.hidden = packOff !== undefined || cfgTab !== here.tab || Boolean(here.sub && cfgSub && cfgSub !== here.sub);
  }
  return [...places].filter(([{ hidden }]) => !hidden);
}

function draw(element: HTMLElement, place: Place): Promise<unknown> {
  void place.drawn?.then(() => place.drawn && place.card.shownAgain?.(element));
  return (place.drawn ??= Promise.resolve(element)
    .then(place.card.open)
    .then(() => {
      countAsDrawn(element);
      place.typeAgain?.(element);
    })
    .catch((error: unknown) => {
      console.error(`[settings] ${place.card.label}:`, error);
      delete place.drawn;
      const again = tryAgain(call('_cfgSub', here.tab, here.sub));
      element.innerHTML = empty({ text: `${place.card.label} could not be opened.`, action: again, alert: true }).text;
    }));
}
