import type { OutgoingFile } from '../../shared/outgoing.ts';
import { _zvImgFitCaps } from './fit-images.ts';

const dataImage = /src=(["'])data:image\/([a-z0-9.+-]*);base64,([a-z0-9+/=\s]*)\1/gi;
/** Of base64, about 1 MB; a larger picture stays where it is. */
const largestPicture = 1_400_000;

/** Pictures that were pasted into a message become parts of it: mail programs show no `data:` addresses. */
export function _inlineImagePrep(html: string, attachments: OutgoingFile[] = []): { html: string; attachments: OutgoingFile[] } {
  const all = [...attachments];
  const stamp = Date.now().toString(36);
  let count = 0;
  const prepared = _zvImgFitCaps(html).replace(dataImage, (written, quote: string, subtype: string, text: string) => {
    const data = text.replace(/\s+/g, '');
    if (!data || data.length > largestPicture) return written;
    const type = subtype.toLowerCase() || 'png';
    const cid = `zvimg${++count}.${stamp}@zovira`;
    all.push({ name: `inline-${count}.${type.split('+')[0]}`, mime: `image/${type}`, data, cid, inline: true });
    return `src=${quote}cid:${cid}${quote}`;
  });
  return { html: prepared, attachments: all };
}
