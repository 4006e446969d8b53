import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { LogoCandidate, MailAssets } from './door.ts';

const largest = 200 * 1024;
const largestFetched = 2 * 1024 * 1024;
const inlineForm = /^data:(image\/(?:png|jpe?g|gif|webp));base64,([a-z\d+/]+=*)$/i;

export function _zoneMailAssets(app: App): MailAssets {
  const [attachments, logos]: [MailAssets['attachments'], MailAssets['logos']] = [[], {}];
  /** Gives the empty address, with which every step that fails goes on. */
  const told = (line: string): '' => (app.log(`[zone-invite] ${line}`), '');

  function _asAtt(raw: string, cid: string): boolean {
    const [, mime, b64] = inlineForm.exec(raw) ?? [];
    if (!mime || !b64 || Math.floor((b64.length * 3) / 4) > largest) return false;
    attachments.push({ cid, mime: mime.toLowerCase().replace('jpg', 'jpeg'), b64 });
    if (cid === 'zvlogo1') logos.prospect = cid;
    else if (cid === 'zvlogo2') logos.mine = cid;
    else (logos.partners ??= []).push(cid);
    return true;
  }

  async function _svgToPng(read: () => Buffer): Promise<string> {
    try {
      const { default: sharp } = await import('sharp');
      const png = await sharp(read()).resize(512, 512, { fit: 'inside' }).png().timeout({ seconds: 8 }).toBuffer();
      return png.length < 100 || png.length > largest ? '' : `data:image/png;base64,${png.toString('base64')}`;
    } catch (error) {
      return told(`svg rasterise failed: ${reasonOf(error)}`);
    }
  }

  async function _logoFetch(url: string, outside = true): Promise<string> {
    if (!/^https?:\/\//i.test(url)) return '';
    try {
      const response = await app.fetch('Fetching a logo for a zone’s invite', url, { outside, signal: AbortSignal.timeout(6000) });
      const bytes = await bodyUpTo(response, largestFetched);
      if (!response.ok) return told(`logo fetch failed (${response.status}): ${url}`);
      const type = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
      if (type === 'image/svg+xml' || /^[^?]*\.svg(\?|$)/i.test(url)) {
        const png = await _svgToPng(() => bytes);
        told(`svg logo ${png ? 'rasterised' : 'could not be rasterised'}: ${url}`);
        return png;
      }
      if (!/^image\/(png|jpe?g|gif|webp)$/.test(type ?? ''))
        return told(`logo is ${type || 'an unknown type'}, which email cannot show inline: ${url}`);
      if (bytes.length > largest) return told(`logo is ${Math.round(bytes.length / 1024)} KB, over the 200 KB inline cap: ${url}`);
      return `data:${type};base64,${bytes.toString('base64')}`;
    } catch (error) {
      return told(`logo fetch error: ${reasonOf(error)}`);
    }
  }

  /** Attaches a candidate, and tells where the logo came from; empty when it won't do. */
  async function attach({ v = '', from }: LogoCandidate, cid: string, side: string): Promise<string> {
    const [, form, drawing = ''] = /^(data:image\/svg[^,]*),(.*)$/is.exec(v) ?? [];
    if (!form) return _asAtt(v, cid) ? from : _asAtt(await _logoFetch(v), cid) ? `${from} (fetched)` : '';
    const png = await _svgToPng(() => (/;base64/i.test(form) ? Buffer.from(drawing, 'base64') : Buffer.from(decodeURIComponent(drawing))));
    return _asAtt(png, cid) ? `${from} (svg rasterised)` : told(`${side} logo from ${from} is an SVG that could not be rasterised.`);
  }

  async function _logoTry(candidates: LogoCandidate[], cid: string, side: string): Promise<boolean> {
    let source = '';
    for (const candidate of candidates) source ||= await attach(candidate, cid, side);
    const domain = candidates.find((one) => one.domain)?.domain;
    if (!source && domain) {
      const icon = await _logoFetch(`${address(app.loadConfig(), 'faviconUrl')}?sz=128&domain=${encodeURIComponent(domain)}`, false);
      if (_asAtt(icon, cid)) source = `the favicon of ${domain}`;
    }
    const tried = candidates.map(({ from }) => from).join(', ');
    told(source ? `${side} logo from ${source}` : `NO ${side} logo — the invite will show the name as text. Tried: ${tried}`);
    return source !== '';
  }

  return { attachments, logos, _logoTry };
}
