import { byId, pageNow, S } from './state.ts';

const widths = { phone: 390, desktop: 1280 } as const;

/** A page as a visitor will see it: the one of this address, else what is being edited. */
export function previewAddress(slug?: string): string {
  const post = S.tab === 'news' && S.site?.posts.find(({ id, published, title }) => id === S.postId && published && title);
  const postSlug = post && (post.slug || S.postSlugs[post.id]);
  const path = slug ?? (postSlug ? `news/${postSlug}` : pageNow()?.slug);
  return `/api/website/preview/${S.site?.id ?? ''}/${path ? `${path}/` : ''}`;
}

/** Lays the preview out at the width of a real screen and scales it down to its box. */
export function sizeFrame(): void {
  const [frame, box] = [byId('wsFrame'), byId('wsFrameBox')];
  if (!frame || !box) return;
  const [width, height] = [box.clientWidth || 600, box.clientHeight || 600];
  const design = widths[S.view] ?? widths.desktop;
  const scale = Math.min(1, width / design);
  Object.assign(frame.style, {
    width: `${design}px`,
    height: `${Math.round(height / scale)}px`,
    left: `${S.view === 'phone' ? Math.max(0, Math.round((width - design * scale) / 2)) : 0}px`,
    transform: `scale(${scale})`,
  });
}

/** Where the preview stands; nothing once something led it to another site, of which no window may know more. */
function placeIn({ contentWindow }: HTMLIFrameElement): { pathname: string; scrollY: number } | undefined {
  try {
    return contentWindow ? { pathname: contentWindow.location.pathname, scrollY: contentWindow.scrollY } : undefined;
  } catch {
    return undefined;
  }
}

/** A block that was added and is not drawn there yet. */
let awaited = '';

/** Scrolls the preview to a block of the open page; to a new one as soon as it is saved. */
export function showBlock(id: string): void {
  const { contentDocument, contentWindow } = byId<HTMLIFrameElement>('wsFrame') ?? {};
  const drawn = contentDocument?.querySelectorAll<HTMLElement>('main > section') ?? [];
  const blocks = pageNow()?.blocks ?? [];
  const section = drawn.length === blocks.length ? drawn[blocks.findIndex((block) => block.id === id)] : undefined;
  awaited = section ? '' : id;
  // An element that scrolls itself into view would scroll the builder, too. The site's head stays in view, over what is under it.
  const head = contentDocument?.querySelector<HTMLElement>('.site-head')?.offsetHeight ?? 0;
  if (section) contentWindow?.scrollTo({ top: section.offsetTop - head });
}

/** Shows what was saved, at the place that the preview was scrolled to. */
export function reloadFrame(): void {
  const frame = byId<HTMLIFrameElement>('wsFrame');
  if (!frame) return;
  const [place, address] = [placeIn(frame), previewAddress()];
  const arrive = (): void => {
    frame.contentWindow?.scrollTo({ top: place?.scrollY ?? 0, behavior: 'instant' });
    if (awaited) showBlock(awaited);
  };
  frame.addEventListener('load', arrive, { once: true });
  if (place?.pathname === address) frame.contentWindow?.location.reload();
  else frame.src = address;
}

/** Links of the site that lead elsewhere, to a mail too, open beside the app: few of them can be shown in a frame. */
export function leadElsewhere(frame: HTMLIFrameElement): void {
  if (!placeIn(frame)) return;
  for (const link of frame.contentDocument?.links ?? [])
    if (link.origin !== location.origin) Object.assign(link, { target: '_blank', rel: 'noopener' });
}
