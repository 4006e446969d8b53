/** A mail as it was sent, in a frame that runs nothing and is as tall as what it holds. */
import { pressedAt } from '#core/page/context-menu.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { linked } from '#core/page/linked.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _zvBareAddr } from '../../shared/turns/names.ts';
import { namesRemote } from '../conversation/mail-html.ts';
import { _emailImgBar, showsPictures } from '../conversation/trust.ts';
import { inbox } from '../state.ts';
import { _zvLinkGuardFrame } from './link-guard.ts';

export function frameHtml(message: InboxMessage, rerender: string): Html {
  const { id, dir, from, bodyHtml = '', bodyText, body, remote } = message;
  const pictures = showsPictures(message);
  const content =
    bodyHtml.trim() || html`<div dir="auto" style="white-space:pre-wrap">${linked(bodyText || body || '(no body stored)')}</div>`.text;
  const own = {
    sandbox: 'allow-same-origin',
    scrolling: undefined,
    'data-from': dir === 'out' ? '' : _zvBareAddr(from),
    'data-dir': dir,
    onload: call('_inboxSizeFrame', element),
  };
  return html`${!pictures && (remote || namesRemote(bodyHtml)) && _emailImgBar(id, from, rerender)}${on.mailFrame(content, pictures, own)}`;
}

/** A picture that can't be shown leaves its words, and no broken frame. */
export function _inboxWireFrameImages({ contentDocument }: HTMLIFrameElement): void {
  for (const picture of contentDocument?.images ?? []) {
    const giveWay = (): void => picture.replaceWith(picture.alt);
    if (picture.complete && !picture.naturalWidth) queueMicrotask(giveWay);
    else picture.addEventListener('error', giveWay, { once: true });
  }
}

/** The frame may open no window, so the page opens its links. It listens last: a guard on the document has its say first. */
function followLink(press: MouseEvent): void {
  const link = (press.target as Element).closest?.<HTMLAnchorElement>('a[href]');
  if (!link || press.defaultPrevented || press.button > 1) return;
  press.preventDefault();
  if (link.protocol === 'mailto:') {
    // The composer can't be used behind a dialog.
    if (on._mailComposeLink(link.href)) press.view?.frameElement?.closest('dialog')?.close();
  } else if (/^(?:https?|tel):/i.test(link.getAttribute('href') ?? '')) window.open(link.href, '_blank', 'noopener');
}

/** What happens in a frame never reaches the page's own listeners. */
function listenInside(frame: HTMLIFrameElement, inside: Document): void {
  for (const kind of ['click', 'auxclick'] as const) frame.contentWindow?.addEventListener(kind, followLink);
  inside.addEventListener('selectionchange', () => on._zvRememberSelection(inside));
  // It closes the menu of what moves away from under it.
  inside.addEventListener('wheel', () => frame.dispatchEvent(new WheelEvent('wheel', { bubbles: true })), { passive: true });
  inside.addEventListener('contextmenu', (press) => {
    const { left, top } = frame.getBoundingClientRect();
    const { picture, link } = pressedAt(press.target as Element, null);
    const selection = inside.getSelection();
    const around = { target: frame, picture, link };
    const source = frame.dataset['mail'] ?? inbox._inboxOpenMsgId;
    if (on._evtCtxFromSelection(selection, left + press.clientX, top + press.clientY, source, around)) press.preventDefault();
  });
}

const heard = new WeakSet<Document>();

/** Has the links and the menu of a mail's frame do what they do in the page; false when they do already. */
export function _mailFrameListen(frame: HTMLIFrameElement): boolean {
  const inside = frame.contentDocument;
  if (!inside?.body || heard.has(inside)) return false;
  heard.add(inside);
  _zvLinkGuardFrame(frame, frame.dataset['from'] ?? '');
  listenInside(frame, inside);
  return true;
}

const measuredAgainMs = [250, 900];

/** Makes a frame as tall as its mail, up to 72 % of the window. Pictures decode after the load, so it measures again, and only grows. */
export function _inboxSizeFrame(frame: HTMLIFrameElement): void {
  const inside = frame.contentDocument;
  if (!inside?.body) return void (frame.style.height = '340px');
  // The root is never less tall than the frame, so it would grow with every look.
  const content = (): number => on.mailHeight(frame);
  const fitted = (height: number): number => Math.round(Math.min(height + 22, 0.72 * innerHeight));
  frame.style.height = `${fitted(content() || 300)}px`;
  if (!_mailFrameListen(frame)) return;
  _inboxWireFrameImages(frame);
  const grow = (): void => {
    const height = content();
    if (height && fitted(height) > parseInt(frame.style.height)) frame.style.height = `${fitted(height)}px`;
  };
  for (const ms of measuredAgainMs) setTimeout(grow, ms);
  for (const picture of inside.images) if (!picture.complete) picture.addEventListener('load', grow);
}

/** About what an upright sheet has between its margins. */
const paperWidth = 640;
const framesShown = (): NodeListOf<HTMLIFrameElement> => document.querySelectorAll('.inb-read .mail-frame');

/** On paper a mail can't be scrolled, so its frame is as tall as all of it. */
addEventListener('beforeprint', () => {
  for (const frame of framesShown()) {
    frame.style.width = `${paperWidth}px`;
    frame.style.height = `${on.mailHeight(frame)}px`;
  }
});
addEventListener('afterprint', () => {
  for (const frame of framesShown()) {
    frame.style.width = '';
    _inboxSizeFrame(frame);
  }
});

/** Brings a message's original into view: at once, and again when its frames have loaded, for only then are they as tall as their mail. */
export function revealOriginal(block: Element): void {
  const reveal = (): void => block.scrollIntoView({ block: 'start' });
  for (const frame of block.querySelectorAll('iframe')) frame.addEventListener('load', reveal, { once: true });
  reveal();
}

/** Opens or closes the block that holds a message's original under its conversation. Its frame is made when it first opens: most never do. */
export function _inboxToggleOrigMsg(header: HTMLElement): void {
  const body = header.parentElement?.querySelector<HTMLElement>('[data-origbody]');
  if (!body) return;
  const unopened = body.querySelector('template');
  unopened?.replaceWith(unopened.content);
  body.hidden = !body.hidden;
  header.ariaExpanded = String(!body.hidden);
  header.querySelector('[data-caret]')?.replaceChildren(body.hidden ? '▸' : '▾');
  if (body.hidden) return;
  // They could not be measured while they were hidden.
  for (const frame of body.querySelectorAll('iframe')) on._inboxSizeFrame(frame);
  revealOriginal(header.parentElement!);
}
