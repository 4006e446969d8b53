import type Encoder from 'qrcode-generator';
import { on } from '#core/page/handlers.ts';
import { qrEncoder, showQrCode } from '#core/page/qr-code.ts';

export function _lanQrLib(): Promise<typeof Encoder> {
  return qrEncoder();
}

/** Fills the window with a page's address, for visitors to scan from across the room. */
export async function _epSignInQr(address?: string, title?: string): Promise<void> {
  if (!address) return void on.showToast({ kind: 'warning', title: 'Publish the page first' });
  await showQrCode(address, `Sign in to ${title || 'the open house'}`, 'Point your camera at the code').catch(({ message }: Error) =>
    on.showToast({ kind: 'error', title: 'QR', msg: message }),
  );
}
