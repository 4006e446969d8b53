/** With the start page switched on, a record's page has one menu in the place of its many buttons. */
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, iconButton, type MenuEntry, type MenuItem, openMenu } from '#core/page/kit.ts';
import { dressRecordRow } from '#core/page/record-row.ts';
import { isOn } from '../stage/stage.ts';

const fullUnder = 'zovira_record_full';
const isSimple = (): boolean => kept(fullUnder) !== '1';

dressRecordRow((buttons) => {
  if (!isOn()) return undefined;
  const title = 'Back to your dashboard';
  // Where the way back leads there, one button will do.
  const leads = on._navLocLabel(on._navStack.at(-1)) === 'Dashboard';
  const beside = leads
    ? html``
    : button({ label: 'Dashboard', icon: 'home', press: call('_zvsRecHome'), more: { id: 'zvsRecStart', title } });
  // While the cards are arranged, its buttons are at hand.
  if (on._edInlineEdit) return { beside, end: buttons };
  if (!isSimple()) return { beside, end: html`${buttons}${button({ label: 'Fewer buttons', press: call('_zvsRecFull', false) })}` };
  const more = iconButton({
    label: 'Edit, share, arrange, layout',
    icon: 'more',
    press: call('_zvsRecMenu', element),
    more: { id: 'zvsRecMore', 'aria-haspopup': 'menu' },
  });
  return { beside, end: html`<span class="zvs-ways" hidden>${buttons}</span>${more}` };
});

/** Draws the record page on screen as it is to stand now. */
export function simpleApply(): void {
  if (on._entityDetailState?.mountEl?.checkVisibility()) void on._entityDetailRefresh();
}

/** Shows all buttons of a record's page, or gathers them in its menu again. */
export function _zvsRecFull(isFull: boolean): void {
  keep(fullUnder, isFull ? '1' : '0');
  simpleApply();
}

export async function _zvsRecHome(): Promise<void> {
  await on.goPanel('summary');
  on._zvsHome();
}

interface Entry {
  label: string;
  control: HTMLElement;
}
export let _zvsRecMenuItems: Entry[] = [];

const own = new Set(['edEdit', 'edShareMenu', 'edInline', 'edCustomize', 'edRefresh']);
const wordsOf = (control: HTMLElement): string => (control.textContent.trim() || control.title).replace(/^[^\p{L}]+/u, '').trim();

/** How a button's entry stands in the menu: ticked where the button says that it is so, and out of reach with it. */
const standingOf = (control: HTMLElement): Pick<MenuItem, 'on' | 'disabled'> => ({
  ...(control.textContent.trim().startsWith('✓') && { on: true }),
  disabled: control.matches(':disabled'),
});

/** What the open record page offers, each by the button that does it. */
export function recMenuItems(): Entry[] {
  const page = on._entityDetailState?.mountEl;
  const byId = (id: string, label?: string): Entry[] => {
    const control = document.getElementById(id);
    return control ? [{ label: label ?? wordsOf(control), control }] : [];
  };
  const buttons = (of: string): Entry[] =>
    [...(page?.querySelectorAll<HTMLElement>(of) ?? [])].flatMap((control) => {
      const label = wordsOf(control);
      return label && !control.hidden && !own.has(control.id) ? [{ label, control }] : [];
    });
  const entries = [...byId('edEdit', 'Edit fields'), ...buttons('.zvs-ways button'), ...buttons('#edRecordHead .rcx-acts button')];
  const seen = new Set<string>();
  return [
    ...entries.filter(({ label }) => !seen.has(label.toLowerCase()) && seen.add(label.toLowerCase())),
    ...byId('edShareMenu'),
    ...byId('edInline', 'Arrange cards'),
    ...byId('edCustomize', 'Customize layout'),
    ...byId('edRefresh', 'Refresh'),
    ...byId('zvPagePopBtn', 'Pop out'),
    ...byId('zvPageMinBtn', 'Minimize page'),
  ];
}

/** Things to do with the record first, what can't be taken back last. */
export function groupOf(label: string): 0 | 1 | 2 | 3 {
  const said = label.toLowerCase();
  if (/^(?:delete|opt-out|opted out|mark inactive|archive)/.test(said)) return 3;
  if (/^(?:edit|fields|design|arrange|customize|refresh)/.test(said)) return 1;
  return /^(?:pop out|minimize)/.test(said) ? 2 : 0;
}

export function _zvsRecMenuGo(at: number): void {
  const control = _zvsRecMenuItems[at]?.control;
  if (!control) return;
  // A menu opens at the button that was pressed, and this one is hidden.
  if (control.id === 'edShareMenu') on._edShare(document.getElementById('zvsRecMore') ?? control);
  else control.click();
}

export function _zvsRecMenu(pressed: Element): void {
  _zvsRecMenuItems = recMenuItems();
  const sorted = [..._zvsRecMenuItems.entries()].toSorted(([, a], [, b]) => groupOf(a.label) - groupOf(b.label));
  const entries = sorted.flatMap(([at, { label, control }], place): MenuEntry[] => {
    const before = sorted[place - 1]?.[1];
    const item = { label, ...standingOf(control), danger: /^delete/i.test(label), run: () => _zvsRecMenuGo(at) };
    return before && groupOf(before.label) !== groupOf(label) ? ['line', item] : [item];
  });
  const all: MenuEntry[] = [...entries, 'line', { label: 'Show full layout', run: () => _zvsRecFull(true) }];
  openMenu(pressed, all, 'This record', 'end', 'zvsRecMenu');
}
