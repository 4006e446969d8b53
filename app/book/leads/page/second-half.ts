import { call, element, expose } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { button } from '#core/page/kit.ts';
import * as handlers from './handlers.ts';
import './scoring.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

addToHead(({ type, id }) =>
  type === 'lead' ? button({ label: 'Make a contact', icon: 'useradd', small: true, press: call('_leadConvert', id, element) }) : '',
);
