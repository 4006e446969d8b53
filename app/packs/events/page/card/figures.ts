// How an event does: what its page brought, and who came.
import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, facts } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { sumsInWords, type Sums } from '#book/documents/shared/receipt.ts';
import { roomOf } from '../../shared/room.ts';
import { eventCosts, eventRegistrants, eventRooms, type Registrants } from '../../shared/routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evFigures?: { guests: Registrants; sums: Sums; views: number; views7: number } | null;
  }
}

registerSection({
  type: 'event_performance',
  label: 'Performance',
  desc: 'Page views, registrations and who came',
  category: 'event',
  defaultSize: { w: 5, h: 2 },
  fits: ['event'],
  tables: ['lead'],
  async loadEntity({ id, record }) {
    const asked = [ask(eventRooms, {}), ask(eventRegistrants, { recordId: id }), ask(eventCosts, { recordId: id })] as const;
    const [rooms, guests, costs] = await Promise.all(asked);
    if (!guests.ok || !costs.ok) return { evFigures: null };
    const { views = 0, views7 = 0 } = (rooms.ok && roomOf(rooms.rooms, { ...record, id })) || {};
    return { evFigures: { guests, sums: costs.sums, views, views7 } };
  },
  renderEntity({ id, evFigures }) {
    if (!evFigures) return unread('The figures', 'event_performance');
    const { guests, sums, views, views7 } = evFigures;
    const { registrants, waitlist, unregistered } = guests;
    const came = registrants.filter(({ attended }) => attended === true).length;
    const share = views >= registrants.length && registrants.length ? ` · ${Math.round((registrants.length / views) * 100)}% of views` : '';
    return html`${facts([
      ['Page views', `${views}${views7 ? ` · ${views7} in the last 7 days` : ''}`],
      ['Registered', `${registrants.length}${share}`],
      ['Waiting', waitlist.length],
      ['Cancelled', unregistered.length],
      ...(came ? [['Came', `${came} of ${counted(registrants.length, 'guest')}`] as [string, string]] : []),
      ['Cost', sumsInWords(sums)],
    ])}
      <div class="event-tools">
        <span id="epCostAdd_${id}">${button({ label: 'Add a cost', small: true, press: call('_epCostForm', id) })}</span>
        ${button({ label: 'Email feedback to hosts', small: true, press: call('_epFeedbackShare', id, element) })}
      </div>`;
  },
});
