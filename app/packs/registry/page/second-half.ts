import { expose, wrap } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import './packs.css';
import * as handlers from './handlers.ts';
import { readPackWords } from './words.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
void readPackWords();

wrap('onEvent', 'industry packs', (before) => (event) => {
  before(event);
  if (event.type !== 'packs_renewed') return;
  for (const { label, adds } of event.packs) {
    showToast({
      kind: 'info',
      title: `The ${label} pack has something new`,
      msg: `${counted(adds, 'record type')} to add or extend, under Settings → Data.`,
    });
  }
});
// Another window may have installed a pack, or taken out what one brought.
wrap('_zvDataApply', 'industry packs', (before) => (changed) => {
  before(changed);
  if (changed.has('entity_def') || changed.has('*')) void readPackWords();
});
