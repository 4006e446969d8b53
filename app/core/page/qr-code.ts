/** Codes that a phone's camera reads; the encoder comes with the first one. */
import './qr-code.css';
import type Encoder from 'qrcode-generator';
import { html, trusted, type Html } from './html.ts';
import { topmost } from './kit/float.ts';

export async function qrEncoder(): Promise<typeof Encoder> {
  const loaded = await import('qrcode-generator').catch(() => Promise.reject(new Error('qr encoder not available')));
  return loaded.default;
}

export async function qrCode(text: string, look: { cellSize: number; margin: number; scalable?: boolean }): Promise<Html> {
  const code = (await qrEncoder())(0, 'M');
  code.addData(text);
  code.make();
  return trusted(code.createSvgTag({ ...look, margin: look.margin * look.cellSize }));
}

/** Fills the window with an address, for others to scan from across the room. */
export async function showQrCode(address: string, heading: string, line: string): Promise<void> {
  const code = await qrCode(address, { cellSize: 8, margin: 2, scalable: true });
  const layer = Object.assign(document.createElement('dialog'), {
    className: 'qr-layer',
    ariaLabel: heading,
    innerHTML: html`<h1>${heading}</h1><p>${line}</p>${code}<p>Tap anywhere to close</p>`.text,
  });
  for (const way of ['click', 'close']) layer.addEventListener(way, () => layer.remove());
  topmost().append(layer);
  layer.showModal();
}
