/** What a listing's questions need; it comes when a listing is first opened, or a question is clipped. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _faqClipOpen } from './clip.ts';
export { drawFaq } from './faq.ts';
