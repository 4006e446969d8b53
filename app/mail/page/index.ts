import { expose } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import * as handlers from './handlers.ts';
import './history/history.css';
import './history/section.ts';
import './threads/threads.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
settingsCard({ tab: 'integrations', sub: 'email', label: 'Mail accounts', icon: 'mail', open: async (place) => (await import('./accounts/index.ts')).openAccounts(place) });
