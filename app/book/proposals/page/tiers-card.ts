import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { offerBack } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { saveTiers, type Tier, tierLines } from '../shared/proposal.ts';

/** The tiers as the card shows them. What was typed and not saved outlasts a redraw of the page. */
export let _PTX: { productId: string; tiers: Tier[]; before: Tier[]; isChanged: boolean } | null = null;

const shownTiers = (productId: string, tiers: Tier[]): typeof _PTX => ({
  productId,
  tiers,
  before: structuredClone(tiers),
  isChanged: false,
});

function tierRow(tier: Tier, at: number): Html {
  const cell = (key: keyof Tier, label: string): Html =>
    field({
      label,
      bare: true,
      value: tier[key],
      input: call('_ptRow', at, key, value),
      more: { id: `pt-${key}-${at}`, placeholder: label },
    });
  return html`<div class="log-line">${cell('name', 'Tier')}${cell('unit', 'Unit')}${cell('note', 'Note')}${iconButton({ label: 'Remove this tier', icon: 'close', small: true, press: call('_ptRemove', at) })}</div>`;
}

const rows = (): Html =>
  html`${_PTX?.tiers.length ? _PTX.tiers.map(tierRow) : empty({ text: 'No tiers yet. Prices are set on a deal’s quote.' })}`;

function paint(): void {
  const place = document.getElementById('ptRows');
  if (place) place.innerHTML = rows().text;
}

function change(edit: (tiers: Tier[]) => unknown): void {
  if (!_PTX) return;
  edit(_PTX.tiers);
  _PTX.isChanged = true;
}

export function _ptRow(at: number, key: keyof Tier, typed: string): void {
  change((tiers) => Object.assign(tiers[at] ?? {}, { [key]: typed }));
}

export function _ptAdd(): void {
  change((tiers) => tiers.push({ name: '' }));
  paint();
  document.querySelector<HTMLElement>('#ptRows > :last-child input')?.focus();
}

export function _ptRemove(at: number): void {
  const shown = _PTX;
  const [entry] = shown?.tiers.splice(at, 1) ?? [];
  const redrawn = (): void => {
    change(() => {});
    paint();
  };
  redrawn();
  const list = (): Tier[] | undefined => (_PTX === shown ? shown?.tiers : undefined);
  if (entry?.name.trim()) offerBack(`${entry.name.trim()} removed`, { list, at, entry, redrawn });
}

export async function _ptSave(): Promise<void> {
  if (!_PTX) return;
  const { productId, tiers, before } = _PTX;
  say('ptMsg', 'Saving…');
  const answer = await ask(saveTiers, { productId, tiers, before });
  if (_PTX.productId !== productId) return;
  if (!answer.ok) return say('ptMsg', answer.error || 'Save failed', 'late');
  _PTX = shownTiers(productId, answer.tiers);
  paint();
  say('ptMsg', `Saved ${counted(answer.tiers.length, 'tier')}.`, 'ok');
}

registerSection({
  type: 'pricing_tiers',
  label: 'Pricing tiers',
  desc: 'The shapes that the product comes in, offered on every quote',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 3 },
  fits: ['product'],
  renderEntity({ id, record }) {
    if (_PTX?.productId !== id || !_PTX.isChanged) _PTX = shownTiers(id, tierLines(record['tiers']));
    return html`<div id="ptRows">${rows()}</div><div class="card-foot">${button({ label: 'Add a tier', icon: 'plus', small: true, press: call('_ptAdd') })}
      <span id="ptMsg" role="status"></span><span class="grow"></span>${button({ label: 'Save', small: true, press: call('_ptSave') })}</div>`;
  },
});
