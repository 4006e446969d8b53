import { on } from '#core/page/handlers.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import type { SlotWidget } from '../../shared/slots.ts';

const two = (number: number): string => String(number).padStart(2, '0');

export function clockText(now: Date): string {
  const hour = now.getHours();
  return `${two(hour % 12 || 12)}:${two(now.getMinutes())}:${two(now.getSeconds())} ${hour < 12 ? 'AM' : 'PM'}`;
}

/** The clocks that go: a slot that is loaded anew starts no second one. */
const going = new WeakSet<Element>();

export function tick(index: number): void {
  const [time, day] = ['Val', 'Sub'].map((part) => document.getElementById(`dashClock${part}${index}`));
  if (!time || !day || going.has(time)) return;
  going.add(time);
  const show = (): void => {
    if (!time.isConnected) return;
    const now = new Date();
    time.textContent = clockText(now);
    day.textContent = now.toLocaleDateString(undefined, { weekday: 'short', month: 'short', day: 'numeric' });
    setTimeout(show, 1000);
  };
  show();
}

/** Shows one of the widget's own quotes, else the quote of the day; a press brings another. */
export function _dashRenderQuoteInto(elementId: string, slotIndex: number, widget: SlotWidget): void {
  const place = document.getElementById(elementId);
  if (!place) return;
  const { quotes, text, quote, content, value, author } = widget as Record<string, string | undefined>;
  const own = { quotes, quote: text || quote || content || value, author };
  const data = onlyFilled(own);
  on._dpRenderQuote(place, { id: `slot_${slotIndex}`, cardType: 'quote', data });
}
