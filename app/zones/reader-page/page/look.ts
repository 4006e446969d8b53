// A look sets the properties from which the style sheets derive everything else.
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { FontSlot, SiteLook } from '#zones/looks/shared/site-look.ts';

const isColour = (value: string = ''): boolean => /^#(?:[0-9a-f]{3}){1,2}$/i.test(value);
const familyOf = (font?: FontSlot): string => (/^[\w -]{1,60}$/.test(font?.name ?? '') ? font!.name : '');
const stackOf = (font?: FontSlot): string => `${familyOf(font) && `'${familyOf(font)}', `}system-ui, sans-serif`;

/** Black or white, whichever reads better on a colour. */
function inkOn(colour: string): string {
  const digits = colour.length === 4 ? colour.replace(/\w/g, '$&$&') : colour;
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => (parseInt(digits.slice(at, at + 2), 16) / 255) ** 2.2);
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.18 ? '#111111' : '#ffffff';
}

function siteProperties({ colors, fonts, radius, head, art, btnHead, dark }: SiteLook): Record<string, string | undefined> {
  const colours = Object.entries(colors ?? {}).filter(([, colour]) => isColour(colour));
  const gradient = /^(?:linear|radial)-gradient\((?!.*url)[\w\s#%.,()-]+$/i.test(art?.gradient ?? '') ? art?.gradient : undefined;
  return {
    ...Object.fromEntries(colours.map(([role, colour]) => [`--${role}`, colour])),
    'color-scheme': dark ? 'dark' : 'light',
    '--lift': dark ? '50%' : undefined,
    '--headFont': stackOf(fonts?.heading),
    '--bodyFont': stackOf(fonts?.body),
    '--buttonFont': stackOf(btnHead ? fonts?.heading : fonts?.body),
    '--round': `${Number(radius ?? 8)}px`,
    '--headWeight': head && String(Number(head.weight)),
    '--headCase': head?.upper ? 'uppercase' : undefined,
    '--art': /^https:\/\/[^\s"\\]+$/.test(art?.image ?? '') ? `url("${art?.image}")` : gradient,
  };
}

function loadFonts({ fonts }: SiteLook): void {
  for (const family of [fonts?.heading, fonts?.body].map(familyOf).filter(Boolean)) {
    const href = `https://fonts.googleapis.com/css?family=${family.replaceAll(' ', '+')}:400,600,700&display=swap`;
    if (!document.querySelector(`link[href="${href}"]`))
      document.head.append(Object.assign(document.createElement('link'), { rel: 'stylesheet', href }));
  }
}

export function wearLook({ look = 'clean', siteLook, accent = '' }: ZonePayload): void {
  const site = look === 'site' ? (siteLook as SiteLook | undefined) : undefined;
  const tint = site ? site.colors?.accent : accent;
  const properties = { ...(isColour(tint) && { '--accent': tint, '--buttonText': inkOn(tint) }), ...(site && siteProperties(site)) };
  const { dataset, style } = document.documentElement;
  dataset['look'] = look;
  style.cssText = '';
  for (const [name, value] of Object.entries(properties)) if (value) style.setProperty(name, value);
  if (site) loadFonts(site);
}
