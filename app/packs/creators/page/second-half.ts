import { expose } from '#core/page/handlers.ts';
import { addHeadings } from '#book/imports/shared/column-names.ts';
import { creatorHeadings } from '../shared/headings.ts';
import './creators.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

for (const [type, headings] of Object.entries(creatorHeadings)) addHeadings(type, headings);
