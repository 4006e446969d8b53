import { on } from '#core/page/handlers.ts';
import { attributes, escape, html, type Html, trusted } from '#core/page/html.ts';

/** Whether a mail brings colours of its own, which were chosen for a white sheet. */
const isDesigned = (content: string): boolean => /bgcolor=|background(?:-color)?\s*:|[^-]color\s*[:=]/i.test(content);

interface Look {
  paper: string;
  ink: string;
  fontFamily: string;
  fontSize: string;
}
let known: { by: string; look: Look } | undefined;

/** The page's own colours and type. Its root says which hold; to ask for them has the whole page laid out. */
function lookOfPage(): Look {
  const by = (document.documentElement.cloneNode() as Element).outerHTML;
  if (known?.by === by) return known.look;
  const theme = getComputedStyle(document.documentElement);
  const { fontFamily, fontSize } = getComputedStyle(document.body);
  known = { by, look: { paper: theme.getPropertyValue('--bg'), ink: theme.getPropertyValue('--text'), fontFamily, fontSize } };
  return known.look;
}

const sheet = { paper: '#ffffff', ink: '#1c1c22' };

function lookOf(designed: boolean): string {
  const { fontFamily, fontSize, ...ofPage } = lookOfPage();
  const { paper, ink } = designed ? sheet : ofPage;
  return `body{display:flow-root;margin:0;padding:${designed ? 12 : 0}px;background:${paper};color:${ink};font:${fontSize}/1.55 ${fontFamily};overflow-wrap:anywhere}img{max-width:100%;height:auto}a{color:inherit}@media print{body{background:${sheet.paper};color:${sheet.ink};print-color-adjust:exact}}`;
}

/** A plain mail wears the page's colours, also after another theme was chosen while it is open. */
function followTheme(): void {
  for (const frame of document.querySelectorAll<HTMLIFrameElement>('.mail-frame:not([data-designed])')) {
    const style = frame.contentDocument?.querySelector('style');
    const look = lookOf(false);
    if (style && style.textContent !== look) style.textContent = look;
  }
}
new MutationObserver(followTheme).observe(document.documentElement, { attributes: true });

/**
 * A mail's cleaned HTML in a frame of its own: nothing in it runs, its styles end at its edge, and it reaches for the web
 * only when `pictures` lets it. `more` are further attributes of the frame.
 */
export function mailFrame(content: string, pictures: boolean, more: Record<string, unknown> = {}): Html {
  const policy = `default-src 'none'; style-src 'unsafe-inline'; img-src data:${pictures ? ' https: http:' : ''}`;
  const designed = isDesigned(content);
  const page = html`<!doctype html><meta charset="utf-8" /><meta http-equiv="content-security-policy" content="${policy}" /><style>${trusted(lookOf(designed))}</style>${trusted(content)}`;
  // Without scripts the same origin gives the mail no power; it lets this page measure how tall it is.
  const own = {
    class: 'mail-frame',
    title: 'Message',
    sandbox: 'allow-same-origin allow-popups allow-popups-to-escape-sandbox',
    scrolling: 'no',
    'data-designed': designed && '1',
    srcdoc: trusted(escape(page.text)),
    ...more,
  };
  return html`<iframe${attributes(own)}></iframe>`;
}

const smallestZoom = 0.6;

/** How tall a frame's mail is. A newsletter that is laid out for a wider window is first made small enough to show whole. */
export function mailHeight({ contentDocument, dataset }: HTMLIFrameElement): number {
  if (!contentDocument?.body) return 0;
  const { body, documentElement: root } = contentDocument;
  const width = String(root.clientWidth);
  // A frame may be measured before its mail is there, whose body is another.
  if (dataset['fits'] !== width || !body.style.zoom) body.style.zoom = '1';
  dataset['fits'] = width;
  if (root.scrollWidth > root.clientWidth)
    body.style.zoom = String(Math.max(smallestZoom, (Number(body.style.zoom) * root.clientWidth) / root.scrollWidth));
  return Math.ceil(body.scrollHeight * Number(body.style.zoom));
}

/** Makes the frames in an element as tall as what they hold, now and when their pictures arrive. */
export function fitFrames(inside: ParentNode): void {
  for (const frame of inside.querySelectorAll<HTMLIFrameElement>('.mail-frame')) {
    const fit = (): void => {
      if (frame.contentDocument?.body) frame.style.height = `${mailHeight(frame)}px`;
    };
    frame.addEventListener('load', () => {
      fit();
      on._mailFrameListen(frame);
      const body = frame.contentDocument?.body;
      // In the next frame: a height that changes while it is observed would be told of without end.
      if (body) new ResizeObserver(() => requestAnimationFrame(fit)).observe(body);
    });
  }
}
