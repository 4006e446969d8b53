import type { OutgoingFile } from '../../shared/outgoing.ts';
import { _zvImgFitCaps, withSizes } from './fit-images.ts';

const dataImage = /src=(["'])data:image\/([a-z0-9.+-]*);base64,([a-z0-9+/=\s]*)\1/gi;
/** Of base64, about 1 MB; a larger picture stays where it is. */
const largestPicture = 1_400_000;

/** Pictures that were pasted into a message become parts of it: mail programs show no `data:` addresses. */
export async function _inlineImagePrep(
  html: string,
  attachments: OutgoingFile[] = [],
): Promise<{ html: string; attachments: OutgoingFile[] }> {
  const all = [...attachments];
  const stamp = Date.now().toString(36);
  /** A logo may stand in the signature, in the quote and under it: it travels once. */
  const known = new Map<string, string>();
  const prepared = _zvImgFitCaps(await withSizes(html)).replace(dataImage, (written, quote: string, subtype: string, text: string) => {
    const data = text.replace(/\s+/g, '');
    if (!data || data.length > largestPicture) return written;
    const type = subtype.toLowerCase() || 'png';
    const at = known.size + 1;
    const cid = known.get(data) ?? `zvimg${at}.${stamp}@zovira`;
    if (!known.has(data)) all.push({ name: `inline-${at}.${type.split('+')[0]}`, mime: `image/${type}`, data, cid, inline: true });
    known.set(data, cid);
    return `src=${quote}cid:${cid}${quote}`;
  });
  return { html: prepared, attachments: all };
}
