// The brand kit that dresses an event's page and its mails.
import { ask } from '#core/page/ask.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { brandKitOf, brandKits, type BrandKit } from '#insight/reports/shared/brand-kit.ts';

let kits: BrandKit[] = [];

/** The one that is picked on the card, else the default one. */
export function kitNow(stored: unknown): BrandKit | undefined {
  return brandKitOf(kits, document.querySelector<HTMLSelectElement>('#epBrandKit')?.value ?? stored);
}

const nameOf = ({ name }: BrandKit): string => name || 'Brand kit';

function choices(current: string): Html {
  const usual = kits.find(({ isDefault }) => isDefault);
  const known = kits.filter(({ id }) => id);
  const option = (value: string, label: string): Html =>
    html`<option${attributes({ value, selected: value === current })}>${label}</option>`;
  return html`${option('', usual ? `Default — ${nameOf(usual)}` : 'No branding (zovira colours)')}
    ${known.map((kit) => option(kit.id, kit === usual ? `${nameOf(kit)} (default)` : nameOf(kit)))}
    ${current && !known.some(({ id }) => id === current) && option(current, `${current} (deleted)`)}`;
}

export async function _epBrandKitFill(current = ''): Promise<void> {
  if (!document.getElementById('epBrandKit')) return;
  const answer = await ask(brandKits, {});
  kits = answer.ok ? (answer.kits ?? []) : [];
  const place = document.querySelector<HTMLSelectElement>('#epBrandKit');
  if (place) place.innerHTML = choices(current).text;
}
