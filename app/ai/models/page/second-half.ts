import './index.ts';
import { call, expose } from '#core/page/handlers.ts';
import { hasSettings } from '#core/page/settings-cards.ts';
import { offerWayOut } from '#core/page/toast.ts';
import { noAiYet } from '../shared/ready.ts';
import './ai.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

offerWayOut(noAiYet.error, () => hasSettings('ai') && { label: 'Set one up', js: call('_zvChatSetUp') });
