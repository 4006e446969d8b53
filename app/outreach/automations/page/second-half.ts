import { expose, wrap } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import './automations.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

wrap('onEvent', 'automations', (before) => (event) => {
  if (event.type === 'automation_notice') showToast({ kind: 'info', title: event.title, msg: event.text, persistent: true });
  else if (event.type === 'data' && Object.keys(event.tables).some((table) => /^(automation|engagement_signal)/.test(table)))
    void handlers._engLoad();
  before(event);
});
