import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { clipperKey } from '../shared/capture.ts';

/** Runs on the pages that are clipped, as the text of a bookmark: it may use nothing that stands outside it. */
async function clip(app: string, key: string): Promise<void> {
  const text = String(getSelection()).trim();
  const [src, title] = [location.href, document.title];
  if (!text) {
    // Without a selection the whole page is kept, and no window is needed for it.
    const description = document.querySelector<HTMLMetaElement>('meta[name=description], meta[property="og:description"]')?.content ?? '';
    const body = JSON.stringify({ url: src, title, description, text: document.body.innerText.slice(0, 200_000) });
    const answer = await fetch(`${app}/api/clip/add?key=${key}`, { method: 'POST', body }).catch(() => undefined);
    return alert(answer?.ok ? 'Clipped to zovira.' : 'This page could not be clipped. Select some text, then clip that.');
  }
  try {
    const answer = await fetch(`${app}/api/capture-stage?key=${key}`, {
      method: 'POST',
      body: JSON.stringify({ text, sourceUrl: src, sourceTitle: title }),
    });
    const { taken, token } = (await answer.json()) as { taken?: boolean; token?: string };
    if (!token) throw new Error('refused');
    if (!taken) open(`${app}/?capture=${token}`);
  } catch {
    // A page may forbid requests, but not a new window; its address holds a few thousand characters.
    open(`${app}/?${new URLSearchParams({ capture: 'inline', ctext: text.slice(0, 4000), csrc: src, ctitle: title })}`);
  }
}

let key = '';

/** Reads what the bookmark needs to prove itself. */
export async function readClipperKey(): Promise<string> {
  const answer = await ask(clipperKey, {});
  if (answer.ok) key = answer.key;
  return key;
}

/** The clipper as a bookmark's address. */
export function _captureBookmarkletStr(): string {
  return `javascript:${encodeURIComponent(`(${clip.toString()})(${JSON.stringify(location.origin)},${JSON.stringify(key)})`)}`;
}

export async function _captureCopyBookmarklet(): Promise<void> {
  try {
    await navigator.clipboard.writeText(_captureBookmarkletStr());
    showToast({ kind: 'success', title: 'Clipper copied', msg: 'Create a new bookmark and paste this as the URL.' });
  } catch {
    showToast({ kind: 'error', title: 'Copy failed' });
  }
}

/** A bookmarks bar takes the clipper as a link with its name, other places as text. */
export function _captureClipperDrag(drag: DragEvent): void {
  const address = _captureBookmarkletStr();
  drag.dataTransfer?.setData('text/uri-list', address);
  drag.dataTransfer?.setData('text/x-moz-url', `${address}\nClip to zovira`);
  drag.dataTransfer?.setData('text/plain', address);
}
