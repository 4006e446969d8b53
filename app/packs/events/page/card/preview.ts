// The registration page as guests see it, beside the card that it is made with.
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import { _epPreviewRefresh } from '../look/view.ts';

registerSection({
  type: 'event_preview',
  label: 'Page preview',
  desc: 'The registration page as guests see it',
  category: 'event',
  defaultSize: { w: 5, h: 4 },
  fits: ['event'],
  renderEntity: () =>
    html`<iframe id="epPrevFrame" class="event-preview" title="The registration page" sandbox="allow-same-origin"></iframe>`,
  // What the event's card holds shows once both stand.
  afterRender: () => _epPreviewRefresh(),
});
