/** A signature is cleaned and sized once, when it is saved, for all who draw or send it. */
import type { App } from '#core/server/app.ts';
import { editHtml } from '#core/server/edit-html.ts';
import { _sanitizeHtmlAllow } from '#core/server/html-sanitize.ts';
import { holdsTags, keepAddresses, logoOf } from '#mail/mailbox/shared/signature.ts';
import { _zvCapImgAttrs, remotePictures, usualCap, widthCap } from './pictures.ts';

const ZV_SIG_IMG_CAP_H = usualCap;
const ZV_SIG_IMG_CAP_W = widthCap;

export function _zvSigSafe(signature: string): string {
  return holdsTags(signature) ? _sanitizeHtmlAllow(keepAddresses(signature)) : signature;
}

/** Each size is declared once: mail programs disagree about which of two wins. */
export async function _zvSigCapImages(signature: string): Promise<string> {
  const cap = `max-height:${ZV_SIG_IMG_CAP_H}px;max-width:${ZV_SIG_IMG_CAP_W}px;height:auto;width:auto`;
  return editHtml(await _zvCapImgAttrs(signature, ZV_SIG_IMG_CAP_H), {
    attributes(tag, given) {
      if (tag !== 'img') return undefined;
      const kept = (given['style'] ?? '').split(';').filter((one) => one.trim() && !/^\s*(?:max-)?(?:height|width)\s*:/i.test(one));
      return { ...given, style: [...kept, cap].join(';') };
    },
  });
}

/** Sizes the pictures of each new signature, and learns the hosted logo's size before a mail needs it. */
export function watchSignature(app: App): void {
  let settled = app.loadConfig().signature;
  const measureLogo = (): unknown => app.use(remotePictures)._zvRemoteImgDims(logoOf(app.loadConfig()));
  app.after('the size of the logo', 20_000, measureLogo);
  app.config.onSave(async ({ signature = '' }) => {
    void measureLogo();
    if (signature === settled || !/<img/i.test(signature)) return;
    settled = await _zvSigCapImages(await app.use(remotePictures)._zvBakeRemoteImgAttrs(signature, ZV_SIG_IMG_CAP_H));
    const capped = settled;
    if (capped !== signature) await app.saveConfig((now) => (now.signature === signature ? { signature: capped } : {}));
  });
}
