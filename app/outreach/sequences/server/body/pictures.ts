/** Mail programs draw a picture without a size at its full one. A wrong shape is worse than none, so no size is guessed. */
import type { App } from '#core/server/app.ts';
import { editHtml, type Attributes } from '#core/server/edit-html.ts';
import { service, type Service } from '#core/server/feature.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { sizeInAddress, sizeOfPicture, type Size } from '#core/server/picture-size.ts';

export const usualCap = 60;
export const widthCap = 240;

function _zvImgAttrsFor({ width, height }: Size, cap: number, widest: number = widthCap): Size {
  const scale = Math.min(1, cap / height, widest / width);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

function _zvStripImgSize({ width: _width, height: _height, ...rest }: Attributes): Attributes {
  return rest;
}

/** The size that a picture has by the one side that it names: its style may hold it to that, and the other must fit. */
function byItsSide(size: Size, { width, height }: Attributes): Size {
  const scale = Number(height) / size.height || Number(width) / size.width || 1;
  return { width: size.width * scale, height: size.height * scale };
}

/** Gives each picture that lacks a width or a height the size that `sizeOf` has for its address. */
function sized(html: string, sizeOf: (source: string, given: Attributes) => Partial<Size> | null | undefined): string {
  if (!/<img/i.test(html)) return html;
  return editHtml(html, {
    attributes(tag, given) {
      const size = tag === 'img' && !(given['width'] && given['height']) && sizeOf(given['src'] ?? '', given);
      if (!size) return undefined;
      return { ...Object.fromEntries(Object.entries(size).map(([side, length]) => [side, String(length)])), ..._zvStripImgSize(given) };
    },
  });
}

async function measured(html: string, measure: (source: string) => Promise<Size | null>): Promise<Map<string, Size | null>> {
  const sources = new Set<string>();
  sized(html, (source) => void sources.add(source));
  return new Map(await Promise.all([...sources].map(async (source) => [source, await measure(source)] as const)));
}

const fillsItsColumn = ({ style = '' }: Attributes): boolean => /max-width:\s*100%/i.test(style);

/** Sizes the pictures that stand in the text itself. With a `column`, those that were put between its words are no logos, and as wide as that. */
export async function _zvCapImgAttrs(html: string, cap: number = usualCap, column?: number): Promise<string> {
  const sizes = await measured(html, sizeInAddress);
  return sized(html, (source, given) => {
    const size = sizes.get(source);
    if (size && column && fillsItsColumn(given)) return _zvImgAttrsFor(byItsSide(size, given), Infinity, column);
    return /^data:image\/svg/i.test(source) ? { width: 160, height: cap } : size && _zvImgAttrsFor(byItsSide(size, given), cap);
  });
}

export interface RemotePictures {
  _zvRemoteImgDims(address: string): Promise<Size | null>;
  /** Waits for downloads, so never on the way of a mail. A picture that can't be measured gets a height alone. */
  _zvBakeRemoteImgAttrs(html: string, cap?: number): Promise<string>;
  /** From the sizes that are known already. */
  _zvBakeKnownRemoteImgAttrs(html: string, cap?: number): string;
}
export const remotePictures: Service<RemotePictures> = service('the sizes of remote pictures');

const isRemote = (source: string): boolean => /^https?:\/\//i.test(source);
const mostKept = 200;
const retryAfterMs = 10 * 60_000;

export function makeRemotePictures(app: App): RemotePictures {
  const _zvRemoteDimsMemo = new Map<string, { size: Size | null; at: number }>();

  async function download(address: string): Promise<Size | null> {
    const response = await app.fetch('picture', address, { outside: true, signal: AbortSignal.timeout(6000) });
    return response.ok ? sizeOfPicture(await bodyUpTo(response, 3 * 1024 * 1024)) : null;
  }

  async function _zvRemoteImgDims(address: string): Promise<Size | null> {
    if (!isRemote(address)) return null;
    const known = _zvRemoteDimsMemo.get(address);
    if (known && (known.size || app.now() - known.at < retryAfterMs)) return known.size;
    const size = await download(address).catch(() => null);
    _zvRemoteDimsMemo.set(address, { size, at: app.now() });
    if (_zvRemoteDimsMemo.size > mostKept) _zvRemoteDimsMemo.delete(_zvRemoteDimsMemo.keys().next().value!);
    return size;
  }

  return {
    _zvRemoteImgDims,
    async _zvBakeRemoteImgAttrs(html, cap = usualCap) {
      const sizes = await measured(html, _zvRemoteImgDims);
      return sized(html, (source, given) => {
        const size = sizes.get(source);
        return size ? _zvImgAttrsFor(byItsSide(size, given), cap) : isRemote(source) ? { height: cap } : null;
      });
    },
    _zvBakeKnownRemoteImgAttrs: (html, cap = usualCap) =>
      sized(html, (source, given) => {
        const size = _zvRemoteDimsMemo.get(source)?.size;
        return size && _zvImgAttrsFor(byItsSide(size, given), cap);
      }),
  };
}
