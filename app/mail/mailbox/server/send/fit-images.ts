import { type Attributes, editHtml } from '#core/server/edit-html.ts';
import { type Size, sizeInAddress } from '#core/server/picture-size.ts';

/** The width of a mail's text, in pixels, to which a wide picture is held where `max-width:100%` says nothing. */
const textWidth = 600;
const fillsText = /(?:^|;)\s*max-width\s*:\s*100%/i;

/** The address of a picture in the text that has a cap and no size; empty for any other tag. */
function unsized(tag: string, { src = '', style = '', width, height }: Attributes): string {
  const isCapped = [widthCap, heightCap, fillsText].some((one) => one.test(style));
  return tag === 'img' && !width && !height && src.startsWith('data:') && isCapped && !fixedSize.test(style) ? src : '';
}

/** Gives such pictures the size that they have, from which they are fitted to their cap; one that fills the text, the text's width. */
export async function withSizes(html: string): Promise<string> {
  const sizes = new Map<string, Size | null>();
  editHtml(html, { attributes: (tag, given) => void sizes.set(unsized(tag, given), null) });
  sizes.delete('');
  for (const source of sizes.keys()) sizes.set(source, await sizeInAddress(source));
  const sized = ({ width, height }: Size, given: Attributes): Attributes | undefined => {
    if (!fillsText.test(given['style'] ?? '')) return { width: String(width), height: String(height), ...given };
    return width > textWidth ? { width: String(textWidth), ...given } : undefined;
  };
  return editHtml(html, {
    attributes(tag, given) {
      const size = sizes.get(unsized(tag, given));
      return size ? sized(size, given) : undefined;
    },
  });
}

/** Mail programs know no `max-width`: a picture that the app shows within a cap would arrive at its full size. */
export function _zvImgFitCaps(html: string): string {
  return html.replace(/<img\b[^>]*>/gi, fit);
}

const side = (name: string): RegExp => new RegExp(`\\s${name}\\s*=\\s*["']?(\\d+)(?:px)?["']?(?=[\\s>/])`, 'i');
const widthAttribute = side('width');
const heightAttribute = side('height');
const styleAttribute = /\sstyle="([^"]*)"/i;
const fixedSize = /(?:^|;)\s*(?:width|height)\s*:\s*[\d.]/i;
const cap = (name: string): RegExp => new RegExp(`(?:^|;)\\s*max-${name}\\s*:\\s*(\\d+(?:\\.\\d+)?)px`, 'i');
const widthCap = cap('width');
const heightCap = cap('height');

function fit(tag: string): string {
  const width = Number(widthAttribute.exec(tag)?.[1]);
  const height = Number(heightAttribute.exec(tag)?.[1]);
  const style = styleAttribute.exec(tag)?.[1];
  if (!width || !height || style === undefined || fixedSize.test(style)) return tag;
  const caps = [Number(widthCap.exec(style)?.[1]) / width, Number(heightCap.exec(style)?.[1]) / height].filter(
    (share) => !Number.isNaN(share),
  );
  if (!caps.length) return tag;
  const scale = Math.min(1, ...caps);
  const fitted = [width, height].map((length) => Math.max(1, Math.round(length * scale)));
  return tag
    .replace(widthAttribute, () => ` width="${fitted[0]}"`)
    .replace(heightAttribute, () => ` height="${fitted[1]}"`)
    .replace(styleAttribute, () => ` style="${withoutCaps(style)}width:${fitted[0]}px;height:${fitted[1]}px"`);
}

function withoutCaps(style: string): string {
  const rest = style
    .split(';')
    .filter((declaration) => declaration.trim() && !/^\s*max-(?:width|height)\s*:\s*[\d.]+px/i.test(declaration))
    .join(';');
  return rest && `${rest};`;
}
