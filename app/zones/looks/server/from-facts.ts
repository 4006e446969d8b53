import { contrast, isVivid, luminance, mixed, readableOn, siteColour } from '#core/shared/colour.ts';
import { domainName, domOf } from '#core/shared/domain.ts';
import type { PageFacts } from '#core/shared/shell.ts';
import { paintOf } from '../shared/site-look.ts';
import { slotOf } from './fonts.ts';

export type Facts = Partial<PageFacts> & {
  /** Further colours that the site uses, the likeliest accent first. */
  palette?: string[];
};

const isDark = (colour: string): boolean => colour !== '' && luminance(colour) < 0.25;
const heightOf = (value: unknown): number => Math.max(0, Number(value) || 0);

/** The colours of the page's bands with their height in all, the tallest first. */
function bandsOf({ sections }: Facts): [colour: string, height: number][] {
  const totals = new Map<string, number>();
  for (const [paint, height] of sections?.slice(0, 200) ?? []) {
    const colour = siteColour(paint);
    if (colour) totals.set(colour, (totals.get(colour) ?? 0) + heightOf(height));
  }
  return [...totals].sort((a, b) => b[1] - a[1]);
}

/** The colour that a visitor sees most: many a dark site paints its bands and leaves its body white. */
export function pageColor(facts: Facts): string {
  const [body, height, bands] = [siteColour(facts.bg) || '#ffffff', heightOf(facts.docHeight), bandsOf(facts)];
  if (!height) return body;
  const [top] = bands;
  if (top && top[1] >= height * 0.6 && contrast(top[0], body) >= 1.6) return top[0];
  const dark = bands.filter(([colour]) => isDark(colour));
  const darkHeight = dark.reduce((sum, [, tall]) => sum + tall, heightOf(facts.darkRun));
  if (luminance(body) <= 0.5 || darkHeight < height / 2) return body;
  return dark[0]?.[0] ?? [siteColour(facts.footerBg), siteColour(facts.headerBg)].find(isDark) ?? body;
}

/** What a site calls itself in a page's title, which mostly names the page too. */
function siteName(title: string = '', url: string): string {
  const packed = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  const [domain, parts] = [packed(domainName(url)), title.split(/\s*\|\s*|\s[–—-]\s/).map((part) => part.trim())];
  const isOfDomain = (part: string): boolean => packed(part).length > 2 && (packed(part).includes(domain) || domain.includes(packed(part)));
  return parts.find(isOfDomain) || parts.find((part) => part && !/^(home|homepage|home page|welcome)$/i.test(part)) || domOf(url);
}

/** A look still to be cleaned. Colours that belong together are made legible on one another. */
export function lookFromFacts(facts: Facts, url: string): object {
  const { heading, button, font = '' } = facts;
  const bg = pageColor(facts);
  const text = readableOn(bg, siteColour(facts.text));
  const bands = bandsOf(facts).map(([colour]) => colour);
  const used = [...new Set([button?.bg, facts.link, ...(facts.palette ?? []), heading?.color, facts.headerBg, ...bands].map(siteColour))];
  const [accent = text, accent2] = used.filter((colour) => colour && isVivid(colour) && contrast(colour, bg) >= 1.5);
  const [fill, header] = [siteColour(button?.bg) || accent, siteColour(facts.headerBg) || bg];
  const fonts = { heading: slotOf(heading?.font || font), body: slotOf(font) };
  return {
    name: siteName(facts.title, url),
    from: url,
    dark: isDark(bg),
    colors: {
      bg,
      text,
      accent,
      accent2,
      button: fill,
      buttonText: readableOn(fill, siteColour(button?.text)),
      surface: mixed(bg, text, 0.05),
      muted: mixed(text, bg, 0.3),
      header,
      headerText: readableOn(header, siteColour(facts.headerText)),
      heading: readableOn(bg, siteColour(heading?.color) || text),
      deep: [siteColour(facts.footerBg), header, ...bands, text].find(isDark),
    },
    fonts,
    radius: button?.radius,
    head: heading && { weight: heading.weight, upper: heading.upper },
    art: facts.art?.map(paintOf).find(Boolean),
    btnHead: heading?.upper,
    logo: facts.logo,
  };
}
