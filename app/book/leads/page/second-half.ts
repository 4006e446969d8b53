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

/** Once a lead is converted, their contact is the record that lives on. */
addToHead(({ type, id, record }) => {
  if (type !== 'lead') return '';
  const contactId = record['converted'] === true && String(record['contactId'] ?? '');
  return contactId
    ? button({ label: 'Open contact', icon: 'user', small: true, press: call('_openEntityPage', 'contact', contactId) })
    : button({ label: 'Make a contact', icon: 'useradd', small: true, press: call('_leadConvert', id, element) });
});
