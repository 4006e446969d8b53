import { html, type Html } from '#core/page/html.ts';
import { _navIconSvg } from '#core/page/icons/stored.ts';

/** The marks that a label may begin with, and the icon that stands for each. */
export const _ZV_CHIP_ICON: readonly (readonly [prefix: string, icon: string])[] = [
  ['📅', 'calendar'],
  ['✅', 'check'],
  ['🔥', 'fire'],
  ['✉️', 'mail'],
  ['💰', 'dollar'],
  ['⏳', 'clock'],
  ['📞', 'phone'],
  ['📝', 'note'],
];

/** A chip's label with an icon in the place of the mark that it begins with. */
export function _zvChipIconize(label: string): Html {
  const [prefix, icon] = _ZV_CHIP_ICON.find(([mark]) => label.startsWith(mark)) ?? ['', 'zap'];
  return html`${_navIconSvg(icon, 12)}${prefix ? label.slice(prefix.length).trimStart() : label}`;
}
