/** The start page as the dashboard's widgets: its main area stands on the stage, with a greeting in its middle. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { chip, tabs } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { type Blocks, readBlocks, setBlocks } from '../../shared/blocks.ts';
import { greet, iconOf } from '../home/pieces.ts';
import { canAct } from '../stage/actions.ts';
import { adoptMain } from '../stage/borrowed.ts';
import { render } from '../stage/stage.ts';
import { ST } from '../stage/state.ts';

type Look = 'list' | 'blocks';
const storedUnder = 'zovira_start_look';

export const showsBlocks = (): boolean => kept(storedUnder) === 'blocks';

/** Sets how the page looks. */
export function _zvsLayout(look: Look): void {
  keep(storedUnder, look);
  render();
}

export function layoutSwitch(): Html {
  return tabs({
    label: 'How the page looks',
    tabs: [
      { key: 'list', label: 'Start' },
      { key: 'blocks', label: 'Dashboard' },
    ],
    on: showsBlocks() ? 'blocks' : 'list',
    press: (key) => call('_zvsLayout', key as Look),
  });
}

/** What the user can do with the widgets; nothing until that is known. */
function choice({ startBlocks, canRestore }: Partial<Blocks>): Html | '' {
  if (startBlocks === 'on' && canRestore)
    return chip({
      label: 'Your old blocks',
      press: call('_zvsBlocks', 'restore'),
      more: { title: 'Put back the blocks you had before Start filled them' },
    });
  if (startBlocks !== 'off') return '';
  return chip({
    label: 'Fill the blocks with Start',
    press: call('_zvsBlocks', 'apply'),
    more: { title: 'Fill the blocks with Start: your day, find, update, the lists' },
  });
}

function blocksMid(): Html {
  const howto = (ST.pack?.howto ?? []).filter(({ id }) => canAct(id) && !on._zvsSetupDone(id));
  const one = ({ id, icon, title, sub }: (typeof howto)[number]): Html =>
    html`<button type="button" class="btn line" title="${sub}" onclick="${call('_zvsChip', id)}">${iconOf(icon, 'steps')}${title}</button>`;
  return html`${greet(ST.pack?.subtitle)}${howto.length > 0 && html`<div class="zvs-do">${howto.slice(0, 6).map(one)}</div>`}
    <div class="zvs-end">${choice(ST.blk ?? {})}</div>`;
}

export function refreshBlocks(): void {
  const mid = document.getElementById('zvsBlocksMid');
  if (mid) mid.innerHTML = blocksMid().text;
}

/** The dashboard's own widgets are drawn again by it. */
function take(answer: Blocks): void {
  ST.blk = answer;
  on._dashPutSlots(answer.slots);
  refreshBlocks();
  markBottom();
}

/** Reads whether this page fills the widgets; the first time it does so, and the widgets from before are kept. */
async function ensureBlocks(): Promise<void> {
  if (ST.blk) return;
  ST.blk = { pending: true };
  const known = await ask(readBlocks, {});
  if (known.ok && known.startBlocks) {
    ST.blk = known;
    refreshBlocks();
    paintBlocks();
    return;
  }
  const filled = known.ok && (await ask(setBlocks, { apply: true }));
  if (filled && filled.ok) take(filled);
  // The next drawing tries again.
  else ST.blk = undefined;
}

export async function _zvsBlocks(what: string): Promise<void> {
  const answer = await ask(setBlocks, what === 'restore' ? { restore: true } : { apply: true });
  if (answer.ok) take(answer);
  else showToast({ kind: 'error', title: 'Could not change the blocks', msg: answer.error });
}

/** Two empty slots take no room. */
function markBottom(): void {
  const isEmpty = !on._dashSlots[10] && !on._dashSlots[11];
  document.getElementById('zvsBlocksHost')?.classList.toggle('zvs-nobottom', isEmpty);
}

export function adoptBlocks(host: HTMLElement | null): void {
  const main = host && adoptMain(host);
  if (!main) return;
  main.classList.add('zvs-bcenter');
  if (!document.getElementById('zvsBlocksMid'))
    document.getElementById('dashHeroHead')?.insertAdjacentHTML('afterend', '<div id="zvsBlocksMid"></div>');
  for (const id of ['dashSlot0', 'dashSlot4']) document.getElementById(id)?.parentElement?.classList.add('zvs-bside');
  markBottom();
  refreshBlocks();
  void ensureBlocks();
}

/** Draws the widgets that this page fills, after what they show was read. */
export function paintBlocks(): void {
  for (const [index, widget] of Object.entries(on._dashSlots))
    if (widget && widget.type === 'start') void on._dashRenderSlot(Number(index));
}
