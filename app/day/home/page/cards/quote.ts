import { html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import type { CardData, HomeCard } from '../../shared/cards.ts';

interface Quote {
  q: string;
  a?: string | undefined;
}

const builtIn: readonly Quote[] = [
  { q: 'Well done is better than well said.', a: 'Benjamin Franklin' },
  { q: 'Well begun is half done.', a: 'Aristotle' },
  { q: 'A journey of a thousand miles begins with a single step.', a: 'Lao Tzu' },
  { q: 'Fortune favors the bold.', a: 'Virgil' },
  { q: 'While we are postponing, life speeds by.', a: 'Seneca' },
  { q: 'Nothing great was ever achieved without enthusiasm.', a: 'Ralph Waldo Emerson' },
  { q: 'Dripping water hollows out stone.', a: 'Ovid' },
  { q: 'Great works are performed not by strength, but by perseverance.', a: 'Samuel Johnson' },
];

function storedQuotes({ quotes, text, quote, content, author }: CardData = {}): Quote[] {
  const texts = Array.isArray(quotes) ? quotes : [quotes?.trim() || text || quote || content];
  return texts.flatMap((q) => (q ? { q, a: author } : []));
}

function quoteOfToday(key: string): Quote | undefined {
  try {
    const stored = JSON.parse(kept(key) ?? '') as Quote & { day: string };
    return stored.day === _zvTodayLocal() ? stored : undefined;
  } catch {
    return undefined;
  }
}

const anyOf = (quotes: readonly Quote[]): Quote | undefined => quotes[Math.floor(Math.random() * quotes.length)];

/** The day on which a quote was last put somewhere. */
const shownOn = new WeakMap<HTMLElement, string>();

/** Shows one of the card's own quotes, else the quote of the day; a click brings another. What shows already stays until the next day. */
export function _dpRenderQuote(body: HTMLElement, card: HomeCard): void {
  const today = _zvTodayLocal();
  if (body.childElementCount && shownOn.get(body) === today) return;
  shownOn.set(body, today);
  const [own, key] = [storedQuotes(card.data), `dash_quote_${card.id || 'x'}`];
  const show = (held?: Quote): void => {
    const { q, a } = anyOf(own) ?? held ?? anyOf(builtIn) ?? {};
    if (!own.length) keep(key, JSON.stringify({ day: _zvTodayLocal(), q, a }));
    body.innerHTML = html`<button type="button" class="dc-quote">“${q}”${a && html`<cite>— ${a}</cite>`}</button>`.text;
  };
  body.title = 'Click for a fresh quote';
  body.onclick = (press) => {
    press.stopPropagation();
    show();
  };
  show(quoteOfToday(key));
}
