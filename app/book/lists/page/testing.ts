import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';

const record: AnyRecord = {
  id: 'l1',
  name: 'Spring fair',
  rules: { entityType: 'company', match: 'any', conditions: [{ field: 'city', op: 'eq', value: 'Astoria' }] },
};

/** A page with one card of a list, which is drawn anew as the record page does it. */
export async function openCard(type: string, answers: Record<string, unknown>): Promise<Served> {
  const served = serve(answers);
  openFrame();
  document.body.insertAdjacentHTML('beforeend', `<section class="card" data-edkey="${type}"><header></header><div></div></section>`);
  expose({
    _edtDefByType: {},
    _edtDef: () => undefined,
    _entityDetailState: { type: 'list', id: 'l1', record, mountEl: document.body },
    _entityDetailRefresh: () => on._zvCardRefresh([type]),
    _edCardHead: (card: Element, context: CardContext) =>
      (card.querySelector('header')!.innerHTML = String(SECTION_REGISTRY[type]?.headerActions?.(context))),
  });
  await import('./index.ts');
  await on._zvCardRefresh([type]);
  return served;
}

export const toast = (): string | undefined => document.querySelector('#toasts > :last-child')?.textContent.replace(/\s+/g, ' ').trim();

export function find<Kind extends HTMLElement = HTMLInputElement>(selector: string): Kind {
  const found = document.querySelector<Kind>(selector);
  if (!found) throw new Error(`nothing is ${selector}`);
  return found;
}

/** Puts a file into an input, as a person chooses it. */
export function choose(input: HTMLInputElement, text: string, name: string): void {
  const chosen = new DataTransfer();
  chosen.items.add(new File([text], name));
  input.files = chosen.files;
}
