/** The small marks that every list of mail puts on a row. */
import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { counted } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _inboxVisAtts } from '../../shared/turns/attachments.ts';
import { _inboxDomColor } from './colours.ts';

/** The paperclip of a message with files worth seeing. */
export function _zvRowClipHtml({ attachments, attMeta, attN = 0 }: Partial<InboxMessage>, size = 11): Html {
  const listed = attachments?.length ? attachments : attMeta;
  const names = _inboxVisAtts(listed).shown.map(({ name }) => name);
  const count = listed?.length ? names.length : attN;
  if (!count) return html``;
  const title = counted(count, 'attachment') + (names.length ? `: ${names.join(', ')}` : '');
  return html`<span class="mail-clip" title="${title}">${icon('paperclip', size)}${count > 1 && html`<b>${count}</b>`}</span>`;
}

/** The mark of a message that was answered or sent on. */
export function _inboxArrow({ replied, forwarded }: Partial<InboxMessage>): Html {
  const mark = (title: string, key: 'reply' | 'forward'): Html => html`<span class="mail-clip" title="${title}">${icon(key, 'xs')}</span>`;
  return html`${replied && mark('Replied', 'reply')}${forwarded && mark('Forwarded', 'forward')}`;
}

/** Each logo is fetched once while the page lives, and afresh after a reload. */
const logoAddress = (companyId: string): string =>
  `${request(companyLogo, { id: companyId }).path}&v=${Math.round(performance.timeOrigin)}`;

/** A mark's logo gives way to its letter; a watermark tries its second address, then goes. */
export function _zvCoLogoFailed(image: HTMLImageElement): void {
  const { fb } = image.dataset;
  delete image.dataset['fb'];
  if (!fb) image.remove();
  else if (image.matches('.co-mark')) image.outerHTML = fb;
  else image.src = fb;
}

/** A company's logo, faint behind a row. */
export function _zvCoWatermarkImg(cid: string, options: { h?: number; right?: number; op?: string; fb?: string } = {}): Html {
  const { h = 34, right = 10, op = '.10', fb } = options;
  if (!cid) return html``;
  const own = { class: 'co-watermark', src: logoAddress(cid), style: `height:${h}px;right:${right}px;opacity:${op}`, 'data-fb': fb };
  return html`<img${attributes(own)} alt="" loading="lazy" onerror="${call('_zvCoLogoFailed', element)}" />`;
}

/** A company's logo as a small square, else its first letter. Where it is not known whether there is a logo, it is tried. */
export function _zvCoMark(companyId: string, name: string, hasLogo?: boolean, px = 22): Html {
  const { c, dim, bd } = _inboxDomColor(companyId || name || '?');
  const style = `--z:${px}px;--p:${c};--fill:${dim};--line:${bd}`;
  const letter = html`<span class="co-mark" style="${style}" aria-hidden="true">${([...name.trim()][0] ?? '?').toUpperCase()}</span>`;
  if (!companyId || hasLogo === false) return letter;
  const own = { class: 'co-mark', style, src: logoAddress(companyId), 'data-fb': letter.text };
  return html`<img${attributes(own)} alt="" onerror="${call('_zvCoLogoFailed', element)}" />`;
}
