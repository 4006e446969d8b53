import { html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';

export type Colour = 'accent' | 'green' | 'amber' | 'red' | 'muted';

/** What a card of the brief is about, by the words of its title; the first that fits. */
const KW: readonly (readonly [words: RegExp, icon: IconKey, colour: Colour])[] = [
  [/repl(y|ies)|waiting on you|answer/i, 'reply', 'accent'],
  [/draft|email|mail/i, 'mail', 'accent'],
  [/stall|slipp|at risk|overdue/i, 'warning', 'red'],
  [/clos(e|ing)|due|deadline/i, 'clock', 'amber'],
  [/deal|pipeline|opportunit|quota/i, 'dollar', 'green'],
  [/linkedin|people|contacts|leads|executives/i, 'users', 'accent'],
  [/zone|buyer/i, 'globe', 'green'],
  [/accounts|companies|coverage/i, 'building', 'accent'],
  [/agent/i, 'agent', 'accent'],
];
const leadingEmoji = /^\s*(?:\p{RGI_Emoji}\s*)+/v;
const longestTitle = 70;

/** A drawing that already leads the title: the first one, or what holds it. */
function leadingPicture(holder: HTMLElement): Element | null {
  const picture = holder.querySelector('svg');
  const own = picture?.parentElement === holder ? picture : (picture?.parentElement ?? null);
  const first = [...holder.childNodes].find((node) => node instanceof Element || node.textContent?.trim());
  return own && own === first ? own : null;
}

/** Leads a title with its icon, once. */
export function titleize(holder: HTMLElement, key: IconKey, colour: Colour): void {
  if (holder.dataset['zvbTitled']) return;
  holder.dataset['zvbTitled'] = '1';
  const words = [...holder.childNodes].find((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());
  if (words) words.textContent = words.textContent?.replace(leadingEmoji, '') ?? '';
  leadingPicture(holder)?.remove();
  holder.style.color = '';
  holder.classList.add('zvb-title');
  holder.insertAdjacentHTML('afterbegin', html`<span class="zvb-icon" style="--tint:var(--${colour})">${icon(key, 15)}</span>`.text);
}

/** The title with a count beside it, or the whole first line. */
function holderOf(card: Element): HTMLElement | null {
  const line = card.firstElementChild;
  const inner = line?.firstElementChild;
  const isTitle =
    inner?.matches('span, h2') && inner === line?.firstChild && inner.textContent.trim().length > 3 && !inner.querySelector('svg, img');
  return (isTitle ? inner : line) as HTMLElement | null;
}

/** Gives a card the icon that its title's words call for. */
export function titleAny(card: Element): void {
  const holder = holderOf(card);
  const words = holder?.textContent.trim() ?? '';
  if (!holder || card.querySelector('.zvb-icon') || !words || words.length > longestTitle) return;
  const found = KW.find(([pattern]) => pattern.test(words));
  const weight = Number(getComputedStyle(holder).fontWeight);
  if (found && !(weight < 600)) titleize(holder, found[1], found[2]);
}
