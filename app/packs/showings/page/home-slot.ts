/** The home page's place for showing days: it begins one, and names the next. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { comingDays } from '../shared/day-flow.ts';

const entry = {
  label: 'Create a Showing Day',
  sub: 'Pick a buyer, the homes and the times — the schedule, their Rudi Zadu and the Vozi Zevir follow',
  icon: 'home',
  slot: { kind: 'type', type: 'sd_create' },
  panel: { kind: 'navbtn', nav: 'custom:showing_day', label: 'Showing Days', icon: 'home' },
};

/** Writes the next day into each place that names it; what can't be read leaves them as they were. */
export async function fillNext(): Promise<void> {
  const lines = [...document.querySelectorAll<HTMLElement>('[data-sdf-next]')];
  const coming = lines.length ? await ask(comingDays, {}) : undefined;
  if (!coming?.ok) return;
  for (const line of lines) {
    line.textContent = coming.next ? `Next · ${coming.next.label}` : 'No showing days coming up';
    line.dataset['day'] = coming.next?.id ?? '';
  }
}

/** `clearButton` is HTML of the home page's own. */
async function drawSlot(_index: number, _widget: unknown, slot: HTMLElement, style: string, clearButton: string): Promise<void> {
  const body = html`<button type="button" class="li can-press" data-sdf-next>No showing days coming up</button>
    <div class="li">${button({ label: 'New showing day', icon: 'plus', small: true, press: call('_sdfOpen', {}) })}</div>`;
  slot.innerHTML = card({ title: entry.label, actions: trusted(String(clearButton ?? '')), body, more: { style } }).text;
  const line = slot.querySelector<HTMLElement>('[data-sdf-next]');
  line?.addEventListener('click', () => {
    const id = line.dataset['day'];
    void (id ? on._sdfDay(id) : on._sdfOpen({}));
  });
  await fillNext();
}

/** Without showing days the home page says that this place is not in use; it is itself again when they come back. */
function followDays(drawn: { sd_create?: typeof drawSlot }): void {
  const isHere = on._edtDef('showing_day') !== undefined;
  if (isHere === Object.hasOwn(drawn, 'sd_create')) return;
  if (isHere) drawn.sd_create = drawSlot;
  else delete drawn.sd_create;
  for (const [index, widget] of Object.entries(on._dashSlots ?? {}))
    if (widget && widget.type === 'sd_create') void on._dashRenderSlot(Number(index));
}

/** Whoever comes first begins these two lists. */
export function joinHome(): void {
  const home = window as { _dashSlotTypes?: object; _dashCatalogExtra?: () => object[] };
  const earlier = home._dashCatalogExtra;
  const drawn = Object.assign((home._dashSlotTypes ??= {}), { sd_create: drawSlot });
  on._edtFollow(() => followDays(drawn));
  home._dashCatalogExtra = () => {
    let entries: object[] = [];
    try {
      entries = earlier?.() ?? [];
    } catch {
      // What another feature offers must not take this away.
    }
    return on._edtDef('showing_day') ? [...entries, entry] : entries;
  };
}
