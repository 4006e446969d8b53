import { expose, wrap } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { followRecent, joinDock } from './dock.ts';
import { takePastedFiles } from './files.ts';
import * as handlers from './handlers.ts';
import { cardHtml, followShown } from './thread.ts';
import './texts.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

registerSection({
  type: 'texts',
  label: 'Texts',
  desc: 'Your text conversation with them, through Messages on this Mac',
  category: 'people',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 5 },
  fits: ['contact'],
  // Whoever comes back to the page sees what was texted meanwhile.
  loadEntity: ({ id }) => handlers._smsLoad(id),
  renderEntity: ({ id }) => cardHtml(id),
  afterRender({ id }, root) {
    const card = root.querySelector('.sms-wrap');
    if (card) handlers._smsClaim(id, card);
    handlers._smsPaint(id);
  },
});

document.addEventListener('paste', takePastedFiles);
wrap('onEvent', 'texts', (before) => (event) => {
  before(event);
  if (event.type !== 'new_texts') return;
  followShown();
  followRecent();
});
joinDock();
