import './phone.css';
import type Encoder from 'qrcode-generator';
import { on } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';

export async function _lanQrLib(): Promise<typeof Encoder> {
  const loaded = await import('qrcode-generator').catch(() => Promise.reject(new Error('qr encoder not available')));
  return loaded.default;
}

export async function qrCode(text: string, look: { cellSize: number; margin: number; scalable?: boolean }): Promise<Html> {
  const code = (await _lanQrLib())(0, 'M');
  code.addData(text);
  code.make();
  return trusted(code.createSvgTag({ ...look, margin: look.margin * look.cellSize }));
}

/** Fills the window with a page's address, for visitors to scan from across the room. */
export async function _epSignInQr(address?: string, title?: string): Promise<void> {
  if (!address) return void on.showToast({ kind: 'warning', title: 'Publish the page first' });
  const code = await qrCode(address, { cellSize: 8, margin: 2, scalable: true }).catch((error: Error) => error);
  if (code instanceof Error) return void on.showToast({ kind: 'error', title: 'QR', msg: code.message });
  const layer = Object.assign(document.createElement('dialog'), {
    className: 'qr-layer',
    innerHTML: html`<h1>Sign in to ${title || 'the open house'}</h1><p>Point your camera at the code</p>${code}<p>Tap anywhere to close</p>`
      .text,
  });
  for (const way of ['click', 'close']) layer.addEventListener(way, () => layer.remove());
  document.body.appendChild(layer).showModal();
}
