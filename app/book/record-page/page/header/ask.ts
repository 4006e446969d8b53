import { call, on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import type { CardContext } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { showSection } from '../draw/show-card.ts';

const asked: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity']);
const longest = 8000;

/** A record in a shared view is the other side's, and is only read there. */
export const _coRO = ({ scope }: { scope?: string }): boolean => scope === 'room';

/** The quick action in the head of a company, contact or deal. */
export function _zvHeaderQuickActions(context: Pick<CardContext, 'type' | 'id' | 'record'> & { scope?: string }): Html | '' {
  const id = firstText(context.record, 'companyId', 'id') || context.id;
  if (!asked.has(context.type) || _coRO(context) || !id) return '';
  const title = 'Ask zovira about this account: opens the chat, already on this record';
  return button({ label: 'Ask', icon: 'sparkle', press: call('_zvHeaderAsk'), more: { title, class: 'btn ask' } });
}

/** Ends the effect that plays on an element. */
const playing = new WeakMap<Element, () => void>();

/** Starts an effect from its beginning; it ends by itself, or at the first key typed into `box`. */
function play(element: Element, effect: string, ms: number, box?: HTMLElement | null): void {
  playing.get(element)?.();
  void (element as HTMLElement).offsetWidth;
  element.classList.add(effect);
  const over = new AbortController();
  const stop = (): void => {
    over.abort();
    element.classList.remove(effect);
  };
  playing.set(element, stop);
  const timer = setTimeout(stop, ms);
  box?.addEventListener('keydown', stop, over);
  over.signal.addEventListener('abort', () => clearTimeout(timer));
}

/** Asks in the chat over the page; false where there is none. */
function askInChat(): boolean {
  if (!document.getElementById('zvChatLaunch')) return false;
  on._zvChatCtxSet(true);
  if (!on._ZV_CHAT.open) on._zvChatOpen();
  const dock = document.getElementById('zvChatDock');
  if (!dock) return false;
  // It comes back with what it showed last, which may be a colleague.
  on._zvDockShow('chat');
  const box = document.getElementById('dashInput');
  play(dock, 'zvAskRing', longest, box);
  setTimeout(() => box?.focus(), 80);
  return true;
}

/** Asks on the record's own card, which may be on another of its pages. */
function askOnCard(): void {
  const card = showSection('ai_insights', 'to ask about this account');
  if (!card) return;
  play(card, 'zvAskGlow', 2600);
  // The card may show a summary in place of its question box.
  const type = on._entityDetailState?.type ?? '';
  on._aiSetMode(type === 'opportunity' ? 'custom_entity' : type, 'chat');
  const box = card.querySelector<HTMLElement>('textarea, input[type=text], input:not([type])');
  if (!box) return;
  setTimeout(() => box.focus(), 300);
  if (box.parentElement) play(box.parentElement, 'zvAskShimmer', longest, box);
}

/** Puts the user into a conversation about the open record. */
export function _zvHeaderAsk(): void {
  let asking = false;
  try {
    asking = askInChat();
  } catch (error) {
    console.warn('[page] the chat did not open:', error);
  }
  if (!asking) askOnCard();
}
