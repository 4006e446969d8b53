import type { Html } from '#core/page/html.ts';
import { logoTile, type PortraitSize } from '#core/page/kit/portrait.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';

/** Addresses that gave no picture: the letters stand there at once the next time. */
const withoutPicture = new Set<string>();
addEventListener(
  'error',
  ({ target }) => {
    const source = target instanceof HTMLImageElement && target.getAttribute('src');
    if (source && source.startsWith(companyLogo.path)) withoutPicture.add(source);
  },
  { capture: true },
);

/** The logo of a company of which only the name and the id are known. */
export function companyMark(id: string, name: string, size?: PortraitSize): Html {
  const picture = request(companyLogo, { id }).path;
  return logoTile({ name, ...(size && { size }), picture: withoutPicture.has(picture) ? undefined : picture });
}
