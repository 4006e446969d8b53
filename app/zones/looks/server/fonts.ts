import type { FontSlot } from '../shared/site-look.ts';

const library = `Archivo, Arimo, Barlow, Bebas Neue, Bitter, Cabin, Cormorant Garamond, DM Sans, DM Serif Display, EB Garamond, Figtree,
  Fira Sans, Fraunces, Geist, Heebo, IBM Plex Mono, IBM Plex Sans, IBM Plex Serif, Instrument Sans, Inter, JetBrains Mono, Josefin Sans, Jost,
  Karla, Lato, Lexend, Libre Baskerville, Libre Franklin, Lora, Manrope, Merriweather, Montserrat, Mulish, Noto Sans, Noto Serif, Nunito,
  Nunito Sans, Open Sans, Oswald, Outfit, PT Sans, PT Serif, Playfair Display, Plus Jakarta Sans, Poppins, Public Sans, Quicksand, Raleway,
  Red Hat Display, Roboto, Roboto Condensed, Roboto Mono, Roboto Slab, Rubik, Sora, Source Sans 3, Source Serif 4, Space Grotesk, Syne,
  Tinos, Ubuntu, Urbanist, Work Sans`.split(/,\s+/);

/** Families that the library lacks, and the nearest that it has. */
const substitutes: [RegExp, string][] = [
  [/helvetica|neue haas|graphik|s[oö]hne|aktiv|^inter\b/, 'Inter'],
  [/gotham|proxima/, 'Montserrat'],
  [/avenir/, 'Nunito Sans'],
  [/futura|century gothic/, 'Jost'],
  [/circular|product sans|walsheim/, 'DM Sans'],
  [/\bdin\b/, 'Barlow'],
  [/franklin/, 'Libre Franklin'],
  [/frutiger|myriad|source sans/, 'Source Sans 3'],
  [/garamond|caslon|sabon/, 'EB Garamond'],
  [/didot|bodoni/, 'Playfair Display'],
  [/georgia|tiempos/, 'Source Serif 4'],
  [/times/, 'Tinos'],
];

/** The name that a site's tools had before they marked it as theirs: __DM_Sans_a1b2c3, open-sans, Manrope Variable. */
const unquoted = (family: string): string =>
  family
    .replace(/["']/g, '')
    .trim()
    .replace(/^__(.+)_[\da-f]{6}$/, (_, name: string) => name.replaceAll('_', ' '))
    .replace(/(?<=\w)-(?=\w)/g, ' ')
    .replace(/ (?:variable|var|vf|webfont)$/i, '');
const packed = (family: string): string => family.toLowerCase().replace(/\s/g, '');

/** The library's family for one that a site asks for; `stack` is the site's whole list. */
export function closeFont(family: string, stack: string): { name: string; close: boolean } | undefined {
  const plain = unquoted(family).toLowerCase();
  if (!plain) return undefined;
  const same = library.find((name) => packed(name) === packed(plain));
  if (same) return { name: same, close: false };
  const generic = /monospace/i.test(stack) ? 'IBM Plex Mono' : /(^|,)\s*serif\s*$/i.test(stack) ? 'Source Serif 4' : '';
  const name = substitutes.find(([pattern]) => pattern.test(plain))?.[1] ?? generic;
  return name ? { name, close: true } : undefined;
}

export function slotOf(stack: string): FontSlot {
  const wanted = unquoted(stack.split(',')[0] ?? '');
  const found = closeFont(wanted, stack);
  return found
    ? { name: found.name, source: 'google', ...(found.close && { close: true, wanted }) }
    : { name: '', source: 'system', wanted };
}
