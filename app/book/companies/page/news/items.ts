import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon, pill } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Headline, NewsAnswer, NewsCache, NoNews } from '../../shared/news.ts';
import type { NoticedNews } from '../../shared/news-texts.ts';

type Shown = Partial<Pick<NewsCache, 'items' | 'at' | 'prevAt'>>;

/** The headlines, each a link; those that a search found for the first time when it ran last are marked. */
export function _newsItemsHtml({ items = [], at, prevAt }: Shown): Html | '' {
  const one = ({ title, url, source, date, seenAt }: Headline): Html => {
    const isNew = Boolean(prevAt) && seenAt === at;
    const own = { class: 'li headline', href: url, target: '_blank', rel: 'noopener' };
    return html`<a${attributes(own)}><span class="two"><span>${isNew && pill('NEW', 'green')}<span class="cut" title="${title}">${title || '(untitled)'}</span>${icon('external', 'xs')}</span>
      <span>${[source, nearDay(date)].filter(Boolean).join(' · ')}</span></span></a>`;
  };
  return items.length ? html`${items.map(one)}` : '';
}

/** The headlines in a notice, each a link. */
export function _newsNotifyHtml(news: NoticedNews | undefined): Html | '' {
  if (!news) return '';
  const link = { target: '_blank', rel: 'noopener' };
  const lines = news.items.map(({ title, url, more }) => html`<li><a${attributes({ ...link, href: url })}>${title}</a>${more}</li>`);
  return html`<p><b>${news.title}</b></p><ul>${lines}</ul>`;
}

/** When the headlines were fetched, and what is to be said of the search. */
export function _newsStatusLine({ items = [], at, fresh, q, error }: Partial<NewsCache>): Html {
  const age = on._coAgoLabel(at);
  // Nobody knows of any news while no search went through.
  const none = error && !at ? '' : `No recent news for ${q || 'this search'}${at ? ` (checked ${age})` : ''}.`;
  const told = items.length ? [`Updated ${age}`, fresh && `${fresh} new`, q].filter(Boolean).join(' · ') : none;
  return html`<p class="muted sm news-line">${told}${error && html` <span class="soon">${items.length > 0 && 'last refresh failed: '}${error}</span>`}</p>`;
}

/** Draws what came back of a search. */
export function _newsMountPaint(place: HTMLElement, answer: NewsAnswer | NoNews): void {
  if (answer.ok) return void (place.innerHTML = html`${_newsStatusLine(answer)}${_newsItemsHtml(answer)}`.text);
  const { error, items = [], at } = answer;
  const kept =
    items.length > 0 &&
    html`<p class="muted sm news-line">Showing the last headlines fetched ${at && on._coAgoLabel(at)}</p>${_newsItemsHtml({ items })}`;
  place.innerHTML = html`<p class="late news-line" role="alert">${error || 'Could not load news.'}</p>${kept}`.text;
}
