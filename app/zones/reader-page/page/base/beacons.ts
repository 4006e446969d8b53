// Tells the owner what was read.
import { send } from './api.ts';
import { _whoName, zone } from './state.ts';

const gapMs = 60_000;
const sentAt = new Map<string, number>();

export function beacon(kind: 'tab' | 'doc' | 'media', what: string = ''): void {
  const label = what.replace(/\s+/g, ' ').trim().slice(0, 160);
  const pair = `${kind}|${label}`;
  if (zone.PEEK || !label || Date.now() - (sentAt.get(pair) ?? 0) < gapMs) return;
  sentAt.set(pair, Date.now());
  void send('roomDelta', { kind, label, ref: zone.REF, name: _whoName() || 'Prospect' });
}

/** What a link leads to. "Download" tells the owner nothing: such a link goes by its document, page or call. */
function nameOfLink(link: Element): string {
  const own = link.querySelector('b') ? link : link.closest('.zp-deck, .zp-embed, .zp-lightbox, [data-call]');
  return own?.querySelector('b')?.textContent.trim() || link.textContent.trim();
}

export function watchReading(): void {
  addEventListener('click', ({ target }) => {
    const link = target instanceof Element ? target.closest('a[href]:not(.zp-top *)') : null;
    const address = link?.getAttribute('href') ?? '';
    if (link && !/^(?:$|#|mailto:|tel:|javascript:|blob:)/i.test(address)) beacon('doc', nameOfLink(link) || address);
  });
  addEventListener('play', ({ target }) => target instanceof HTMLVideoElement && beacon('media', target.title), { capture: true });
  // A service's player says nothing of itself; that it took the focus is the sign that it was started.
  addEventListener('blur', () =>
    setTimeout(() => {
      if (document.activeElement?.matches('.zp-player iframe')) beacon('media', document.activeElement.getAttribute('title') ?? '');
    }),
  );
}
