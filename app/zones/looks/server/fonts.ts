import type { FontSlot } from '../shared/site-look.ts';

const library =
  `Abril Fatface, Albert Sans, Alegreya, Alegreya Sans, Almarai, Amatic SC, Anton, Archivo, Archivo Narrow, Arimo, Arvo, Asap, Assistant,
  Barlow, Be Vietnam Pro, Bebas Neue, Bitter, Bricolage Grotesque, Cabin, Cairo, Cantarell, Cardo, Catamaran, Caveat, Chivo, Cinzel,
  Comfortaa, Commissioner, Cormorant, Cormorant Garamond, Crimson Pro, Crimson Text, Dancing Script, DM Mono, DM Sans, DM Serif Display,
  Domine, Dosis, EB Garamond, Encode Sans, Epilogue, Exo 2, Figtree, Fira Code, Fira Sans, Fjalla One, Fraunces, Geist, Gelasio,
  Hanken Grotesk, Heebo, Hind, IBM Plex Mono, IBM Plex Sans, IBM Plex Sans Condensed, IBM Plex Serif, Inconsolata, Instrument Sans, Inter,
  Inter Tight, JetBrains Mono, Josefin Sans, Jost, Kanit, Karla, Kumbh Sans, Lato, League Spartan, Lexend, Libre Baskerville,
  Libre Caslon Text, Libre Franklin, Literata, Lobster, Lora, Manrope, Marcellus, Maven Pro, Merriweather, Merriweather Sans, Montserrat,
  Mukta, Mulish, Newsreader, Noto Sans, Noto Sans JP, Noto Serif, Nunito, Nunito Sans, Onest, Open Sans, Oswald, Outfit, Overpass, Oxygen,
  Pacifico, Philosopher, Playfair Display, Plus Jakarta Sans, Poppins, Prata, Prompt, PT Sans, PT Serif, Public Sans, Questrial,
  Quicksand, Raleway, Red Hat Display, Red Hat Text, Righteous, Roboto, Roboto Condensed, Roboto Flex, Roboto Mono, Roboto Slab, Rokkitt,
  Rubik, Saira, Sarabun, Satisfy, Schibsted Grotesk, Signika, Sora, Source Code Pro, Source Sans 3, Source Serif 4, Space Grotesk,
  Space Mono, Spectral, Syne, Tajawal, Teko, Tinos, Titillium Web, Ubuntu, Unbounded, Urbanist, Varela Round, Vollkorn,
  Wix Madefor Display, Work Sans, Yanone Kaffeesatz, Zilla Slab`.split(/,\s+/);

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
