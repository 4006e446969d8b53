import { isCovered } from '#core/page/kit/dialog.ts';
import type { openPalette } from './palette/index.ts';

/** The palette's code comes with its first opening, or before in an idle moment. */
export function loadPalette(): Promise<{ openPalette: typeof openPalette }> {
  return import('./palette/index.ts');
}

/** What is typed while the palette's code is on its way is meant for the palette, as is Enter after it. */
async function typedDuring(wait: Promise<unknown>): Promise<{ text: string; isEntered: boolean }> {
  let [text, isEntered] = ['', false];
  const take = (press: KeyboardEvent): void => {
    const isEnter = press.key === 'Enter' && text !== '';
    if ((press.key.length > 1 && !isEnter) || press.ctrlKey || press.metaKey || press.altKey) return;
    press.preventDefault();
    if (isEnter) isEntered = true;
    else text += press.key;
  };
  addEventListener('keydown', take, { capture: true });
  try {
    await wait;
  } finally {
    removeEventListener('keydown', take, { capture: true });
  }
  return { text, isEntered };
}

let opening: Promise<void> | undefined;

/** Opens the palette once, however often or long the key is pressed. */
export async function _cmdkShow(): Promise<void> {
  const open = document.querySelector<HTMLInputElement>('#cmdkInput');
  if (open) return open.focus();
  await (opening ??= show().finally(() => (opening = undefined)));
}

async function show(): Promise<void> {
  const palette = loadPalette();
  const { text, isEntered } = await typedDuring(palette);
  (await palette).openPalette(text, isEntered);
}

/** Opens the palette on a text that comes from outside the page. Nothing opens over what must be answered first, as the App Lock must. */
export async function _zvExternalSearch(text: string): Promise<void> {
  const palette = await loadPalette();
  if (!isCovered()) palette.openPalette(text);
}
