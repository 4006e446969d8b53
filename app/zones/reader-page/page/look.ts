// A look sets the properties from which the style sheets derive everything else.
import { contrast, hex, legible, luminance, mixed, readableOn } from '#core/shared/colour.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { FontSlot, SiteLook } from '#zones/looks/shared/site-look.ts';

const isColour = (value: string = ''): boolean => /^#(?:[0-9a-f]{3}){1,2}$/i.test(value);
const familyOf = (font?: FontSlot): string => (/^[\w -]{1,60}$/.test(font?.name ?? '') ? font!.name : '');
const stackOf = (font?: FontSlot): string => `${familyOf(font) && `'${familyOf(font)}', `}system-ui, sans-serif`;

function siteProperties({ colors, fonts, radius, head, art, btnHead, dark }: SiteLook): Record<string, string | undefined> {
  const colours = Object.entries(colors ?? {}).filter(([, colour]) => isColour(colour));
  const gradient = /^(?:linear|radial)-gradient\((?!.*url)[\w\s#%.,()-]+$/i.test(art?.gradient ?? '') ? art?.gradient : undefined;
  return {
    ...Object.fromEntries(colours.map(([role, colour]) => [`--${role}`, colour])),
    'color-scheme': dark ? 'dark' : 'light',
    '--headerScheme': luminance(hex(colors?.header ?? colors?.bg)) < 0.25 ? 'dark' : 'light',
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

/** Sets the accent, which moves towards the text's colour where it is lost on the page, and what it is for words: they stand also on grounds that it tints. */
function wearAccent(given: string): void {
  const { style } = document.documentElement;
  const look = getComputedStyle(document.documentElement);
  const [text = '', ...grounds] = ['--text', '--bg', '--surface'].map((name) => hex(look.getPropertyValue(name)));
  const accent = grounds.some((ground) => contrast(given, ground) < 1.2) ? mixed(given, text, 0.5) : given;
  style.setProperty('--accent', accent);
  style.setProperty('--ink', legible(accent, text, ...grounds.map((ground) => mixed(ground, accent, 0.14))));
  // A website's look may bring its own.
  if (!style.getPropertyValue('--buttonText')) style.setProperty('--buttonText', readableOn(accent));
}

export function wearLook({ look = 'clean', siteLook, accent }: ZonePayload): void {
  const site = look === 'site' ? (siteLook as SiteLook | undefined) : undefined;
  const { dataset, style } = document.documentElement;
  dataset['look'] = look;
  style.cssText = '';
  for (const [name, value] of Object.entries(site ? siteProperties(site) : {})) if (value) style.setProperty(name, value);
  const tint = site ? site.colors?.accent : accent;
  if (isColour(tint)) wearAccent(hex(tint));
  if (site) loadFonts(site);
}
