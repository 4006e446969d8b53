// The registration page as guests see it, beside the card that it is made with.
import { ask } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { EventRecord } from '../../shared/event.ts';
import { _evFieldKeysOf } from '../../shared/event-time.ts';
import { defaultBlocks, type PageView } from '../../shared/page-design.ts';
import { pageHosts, type PageHosts } from '../../shared/routes.ts';
import { render } from '../blocks/render.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evHosts?: PageHosts | null;
  }
}

function viewOf(event: EventRecord, hosts: PageHosts | null): PageView {
  const keys = _evFieldKeysOf(event);
  return {
    title: firstText(event, 'name', 'title'),
    when: [text(event[keys.date]), text(event[keys.time])].filter(Boolean).join(' · '),
    location: text(event.location),
    locationUrl: text(event.locationUrl),
    address: text(event.address),
    description: text(event.description),
    hosts: hosts?.hosts ?? [],
    contactEmail: text(event.replyTo),
    startsAt: 0,
    brand: { primary: '', accent: '', font: '', logo: '', footer: '' },
  };
}

registerSection({
  type: 'event_preview',
  label: 'Page preview',
  desc: 'The registration page as guests see it',
  category: 'event',
  defaultSize: { w: 5, h: 4 },
  fits: ['event'],
  async loadEntity({ id }) {
    const answer = await ask(pageHosts, { recordId: id });
    return { evHosts: answer.ok ? answer : null };
  },
  renderEntity({ record, evHosts = null }) {
    const event = record as EventRecord;
    const view = viewOf(event, evHosts);
    return html`<div class="event-preview"><b>${view.title}</b>${render(event.pageBlocks?.length ? event.pageBlocks : defaultBlocks(), view, { preview: true })}</div>`;
  },
});
