import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, type TickOptions } from '#core/page/kit.ts';

export interface CustomCard {
  title?: string | undefined;
}

/** The cards that users wrote, by their ids. */
export async function customCards(): Promise<{ [id: string]: CustomCard }> {
  await on._ccRegistryLoad();
  return on._ccRegCache ?? {};
}

/** A box for each card; `control` says what else belongs to it. */
export function customCardBoxes(
  cards: { [id: string]: CustomCard },
  chosen: readonly string[],
  control: (id: string) => Partial<TickOptions>,
  none = 'No custom cards yet.',
): Html {
  const boxes = Object.entries(cards).map(([id, { title }]) =>
    checkbox({ label: title || 'Custom card', value: id, checked: chosen.includes(id), ...control(id) }),
  );
  return boxes.length ? html`${boxes}` : html`<p class="hint">${none}</p>`;
}
