import { pause } from '#core/server/pause.ts';
import { siteColour } from '#core/shared/colour.ts';
import type { Facts } from './from-facts.ts';

export interface StyleRule {
  sel: string;
  decl: Record<string, string>;
}

export const mostRules = 40_000;

/** A sheet cut after each of its outermost blocks, so that a fault costs one block and no parse takes long. */
function* blocksOf(css: string): Generator<string> {
  let [from, depth] = [0, 0];
  for (const { 0: mark, index } of css.matchAll(/\/\*[^]*?(?:\*\/|$)|"[^"\n]*"|'[^'\n]*'|\\.|[{}]/g)) {
    if (mark === '{') depth += 1;
    if (mark !== '}' || (depth = Math.max(0, depth - 1))) continue;
    yield css.slice(from, index + 1);
    from = index + 1;
  }
  if (depth) yield css.slice(from) + '}'.repeat(depth);
}

/** The style rules of a CSS text, those inside media queries too. */
export async function rules(css: string): Promise<StyleRule[]> {
  const { default: postcss } = await import('postcss');
  const found: StyleRule[] = [];
  for (const block of blocksOf(css)) {
    try {
      // With a source map, the sheet could name a file of this computer to be read.
      postcss.parse(block, { map: false }).walkRules(({ selector, nodes }) => {
        const declared = nodes.flatMap((node) => (node.type === 'decl' ? [[node.prop.toLowerCase(), node.value.trim()] as const] : []));
        found.push({ sel: selector.trim().toLowerCase(), decl: Object.fromEntries(declared) });
      });
    } catch {
      // Browsers skip what they can't read, too.
    }
    if (found.length >= mostRules) break;
    await pause();
  }
  return found.slice(0, mostRules);
}

const parts = {
  page: /^(html|body|:root)$/,
  link: /^a(:link)?$/,
  heading: /^\.?h[12]$/,
  header: /^(header|nav|[.#](site-)?header|\.navbar)$/,
  footer: /^(footer|[.#](site-)?footer)$/,
  mainButton: /^\w*\.[\w-]*(btn|button|cta)[\w.-]*primary$/,
  button: /^(button|\w*\.(btn|button|cta))$/,
  hero: /^\.(hero|banner)[\w-]*$/,
};
type Part = keyof typeof parts;

/** The colours that one maker's sites offer to whoever writes on them, whether any is used or not. */
const offered = /--wp--preset--color--(?:(?:vivid|pale|luminous)-|light-green-cyan)/;

/** What a browser would work out for the main parts of a page, as far as the rules alone tell. */
export async function factsOfStyles(all: StyleRule[]): Promise<Facts> {
  const styled = new Map<string, Record<string, string>>();
  const variables = new Map<string, string>();
  for (const { sel, decl } of all) {
    const selectors = sel.split(',').map((one) => one.trim());
    for (const [part, pattern] of Object.entries(parts)) {
      if (selectors.some((one) => pattern.test(one))) styled.set(part, { ...styled.get(part), ...decl });
    }
    for (const [property, value] of Object.entries(decl)) {
      // The first counts: later ones are mostly those of a dark theme.
      if (property.startsWith('--') && !variables.has(property)) variables.set(property, value);
    }
    await pause();
  }

  function resolved(value: string): string {
    for (let depth = 0; depth < 4 && value.includes('var('); depth += 1) {
      value = value
        .slice(0, 1600)
        .replace(
          /var\(\s*(--[\w-]+)\s*(?:,([^()]*))?\)/g,
          (_, name: string, fallback = '') => variables.get(name.toLowerCase()) ?? fallback,
        );
    }
    return value.trim();
  }
  const valueOf = (part: Part, property: string): string => resolved(styled.get(part)?.[property] ?? '');

  const uses = new Map<string, number>();
  for (const { decl } of all) {
    for (const [property, value] of Object.entries(decl)) {
      const colour = !offered.test(property + value) && siteColour(resolved(value));
      if (colour) uses.set(colour, (uses.get(colour) ?? 0) + (/^--.*(primary|brand|accent)/.test(property) ? 25 : 1));
    }
    await pause();
  }
  const groundOf = (part: Part): string => siteColour(valueOf(part, 'background-color')) || siteColour(valueOf(part, 'background'));
  const main = groundOf('mainButton') ? 'mainButton' : 'button';
  const corner = valueOf(main, 'border-radius') || valueOf('button', 'border-radius');
  const weight = valueOf('heading', 'font-weight');

  return {
    bg: groundOf('page'),
    text: valueOf('page', 'color'),
    font: valueOf('page', 'font-family'),
    link: valueOf('link', 'color'),
    headerBg: groundOf('header'),
    headerText: valueOf('header', 'color'),
    footerBg: groundOf('footer'),
    heading: {
      color: valueOf('heading', 'color'),
      font: valueOf('heading', 'font-family'),
      weight: weight === 'normal' ? '400' : weight,
      upper: valueOf('heading', 'text-transform') === 'uppercase',
    },
    button: { bg: groundOf(main), text: valueOf(main, 'color'), radius: parseFloat(corner) * (/^[\d.]+r?em/.test(corner) ? 16 : 1) },
    art: [valueOf('hero', 'background-image'), valueOf('hero', 'background')],
    palette: [...uses]
      .sort((a, b) => b[1] - a[1])
      .slice(0, 24)
      .map(([colour]) => colour),
  };
}
