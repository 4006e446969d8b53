import type { PageFacts } from '#core/shared/shell.ts';

/**
 * Runs in the visited page: lays the bar over it, once. Its shadow keeps the site's own styles away. Many sites forbid
 * markup and styles that are written as text, so it is built without either.
 */
export function _zvSiteLookBar(useMark: string, cancelMark: string): void {
  const id = 'zv-site-look-bar';
  if (!document.body || document.getElementById(id)) return;
  const host = document.createElement('div');
  host.id = id;
  host.style.cssText = 'all: initial !important; position: fixed !important; inset: auto 0 0 0 !important; z-index: 2147483647 !important';
  const shadow = host.attachShadow({ mode: 'open' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    div { display: flex; align-items: center; gap: 10px; padding: 12px 20px; background: #0b1220; color: #fff; font: 14px/1.4 system-ui, sans-serif; box-shadow: 0 -4px 24px #0006 }
    span { flex: 1 }
    button { font: inherit; padding: 7px 16px; border-radius: 6px; border: 1px solid #ffffff40; background: none; color: #fff; cursor: pointer }
    button:last-child { background: #fff; color: #0b1220; font-weight: 600 }
    button:focus-visible { outline: 2px solid #06b6d4; outline-offset: 2px }`);
  shadow.adoptedStyleSheets = [sheet];
  const add = (parent: Node, tag: string, words = ''): HTMLElement => {
    const element = document.createElement(tag);
    element.textContent = words;
    parent.appendChild(element);
    return element;
  };
  const bar = add(shadow, 'div');
  add(bar, 'span', 'zovira: when this page looks right, take its look.');
  const choices = [
    ['Cancel', cancelMark],
    ['Use this look', useMark],
  ] as const;
  for (const [label, mark] of choices) {
    const take = (event: Event): void => {
      event.preventDefault();
      event.stopPropagation();
      if (event.type === 'click') console.log(mark);
    };
    const button = add(bar, 'button', label);
    for (const type of ['pointerdown', 'mousedown', 'click']) button.addEventListener(type, take, true);
  }
  document.body.append(host);
  // Many sites draw their whole page anew once their script has come.
  setInterval(() => document.getElementById(id) || document.body?.append(host), 500);
}

/** Runs in the visited page: what it looks like, as the browser worked it out. */
export function _zvSiteLookCollect(): PageFacts {
  const clear = /^(transparent|rgba\(.*, 0\))$/;
  const style = (element: Element): CSSStyleDeclaration => getComputedStyle(element);
  const dot = Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).getContext('2d', { willReadFrequently: true });
  /** Sites made lately mix their colours, which the browser then names in other ways: a drawn dot tells any as red, green and blue. */
  const plain = (color: string): string => {
    if (!dot || color.startsWith('rgb')) return color;
    dot.clearRect(0, 0, 1, 1);
    dot.fillStyle = color;
    dot.fillRect(0, 0, 1, 1);
    const [red, green, blue, alpha = 255] = dot.getImageData(0, 0, 1, 1).data;
    return `rgba(${red}, ${green}, ${blue}, ${alpha / 255})`;
  };
  const inkOf = (element: Element): string => plain(style(element).color);
  const fillOf = (element: Element): string => plain(style(element).backgroundColor);
  const backOf = (element: Element | null): string => {
    for (let at = element; at; at = at.parentElement) if (!clear.test(fillOf(at))) return fillOf(at);
    return 'rgb(255, 255, 255)';
  };
  const isLight = (color: string): boolean => (color.match(/[\d.]+/g) ?? []).slice(0, 3).every((channel) => Number(channel) > 160);
  const area = (element: Element): number => element.getBoundingClientRect().width * element.getBoundingClientRect().height;
  const height = (element: Element): number => Math.round(element.getBoundingClientRect().height);

  const { body } = document;
  const header = document.querySelector('header, [role=banner], nav');
  const footer = document.querySelector('footer, [role=contentinfo]');
  const heading = document.querySelector('h1, h2');
  const link = document.querySelector('main a[href], p a[href], a[href]');
  const bands = [...document.querySelectorAll('body > *, main > *, main > * > *, section, header, footer')]
    .filter(
      (element) => element.id !== 'zv-site-look-bar' && height(element) > 40 && element.getBoundingClientRect().width > innerWidth * 0.8,
    )
    .slice(0, 400);
  const painted = bands.filter((element) => style(element).backgroundImage !== 'none').sort((a, b) => area(b) - area(a));
  const button = [...document.querySelectorAll('button, [role=button], input[type=submit], a[class*=btn i], a[class*=button i]')]
    .filter((element) => area(element) > 800 && !clear.test(fillOf(element)) && backOf(element.parentElement) !== fillOf(element))
    .sort((a, b) => area(b) - area(a))[0];
  const logo = header?.querySelector<HTMLImageElement>('img[src*=logo i], img[alt*=logo i], img[class*=logo i], a img');
  const icon = document.querySelector<HTMLLinkElement>('link[rel=apple-touch-icon], link[rel~=icon]');

  return {
    title: (document.querySelector<HTMLMetaElement>('meta[property="og:site_name"]')?.content || document.title).slice(0, 300),
    bg: backOf(body),
    text: inkOf(body),
    font: style(body).fontFamily,
    docHeight: document.documentElement.scrollHeight,
    sections: bands
      .filter((element) => !clear.test(fillOf(element)))
      .slice(0, 200)
      .map((element) => [fillOf(element), height(element)]),
    darkRun: painted
      .filter(
        (element) => style(element).backgroundImage.includes('url(') && isLight(inkOf(element.querySelector('h1, h2, h3, p') ?? element)),
      )
      .reduce((sum, element) => sum + height(element), 0),
    headerBg: backOf(header),
    headerText: inkOf(header ?? body),
    footerBg: backOf(footer),
    link: inkOf(link ?? body),
    ...(heading && {
      heading: {
        color: inkOf(heading),
        font: style(heading).fontFamily,
        weight: style(heading).fontWeight,
        upper: style(heading).textTransform === 'uppercase',
      },
    }),
    ...(button && {
      button: { bg: fillOf(button), text: inkOf(button), radius: parseFloat(style(button).borderTopLeftRadius) || 0 },
    }),
    art: painted.slice(0, 4).map((element) => style(element).backgroundImage.slice(0, 1600)),
    // The browser names no current source while a picture still loads.
    logo: logo?.currentSrc || logo?.src || icon?.href || '',
  };
}
