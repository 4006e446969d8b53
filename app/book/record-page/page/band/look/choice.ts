import { keep, kept } from '#core/page/kept.ts';
import { _rcPaintBands } from '../paint.ts';
import { ownGradient } from './own-colour.ts';

const storedUnder = 'zv_band_look';
const isOwn = (choice: string): boolean => /^#[\da-f]{6}$/.test(choice);

/** What the user chose for the head of every record: `glass`, `plain`, `theme` or a colour. */
export function savedLook(): string {
  const choice = kept(storedUnder) ?? '';
  return choice === 'glass' || choice === 'plain' || isOwn(choice) ? choice : 'theme';
}

export function isLight(): boolean {
  return document.documentElement.dataset['light'] !== undefined;
}

/** Nothing shines through on a light theme, so glass is plain there. */
export function lookInForce(): string {
  const choice = savedLook();
  return choice === 'glass' && isLight() ? 'plain' : choice;
}

let applying = false;

/** Brings the marks of the page's root in line with the choice. */
function applyLook(): void {
  if (applying) return;
  applying = true;
  const root = document.documentElement;
  const choice = lookInForce();
  for (const look of ['plain', 'glass'])
    if (root.classList.contains(`zv-band-${look}`) !== (choice === look)) root.classList.toggle(`zv-band-${look}`);
  const own = isOwn(choice) ? ownGradient(choice) : undefined;
  if (own && root.style.getPropertyValue('--rc-band') !== own) {
    root.style.setProperty('--rc-band', own);
    root.dataset['zvBandOwn'] = '1';
  } else if (!own && root.dataset['zvBandOwn'] !== undefined) {
    root.style.removeProperty('--rc-band');
    delete root.dataset['zvBandOwn'];
  }
  try {
    _rcPaintBands();
  } catch (error) {
    console.warn('[band] not painted:', error);
  }
  applying = false;
}

/** Chooses how the head of every record looks on this computer. */
export function _zvBandLook(choice: string): void {
  keep(storedUnder, choice);
  applyLook();
}

new MutationObserver(applyLook).observe(document.documentElement, { attributeFilter: ['data-light'] });
// Whatever one window chooses, the others wear too.
addEventListener('storage', ({ key }) => key === storedUnder && applyLook());
applyLook();
