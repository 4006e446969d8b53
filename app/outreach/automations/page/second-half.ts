import { expose, on, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import './automations.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

wrap('onEvent', 'automations', (before) => (event) => {
  if (event.type === 'automation_notice') {
    const msg = event.news ? html`${event.text}${on._newsNotifyHtml(event.news)}` : event.text;
    showToast({ id: event.id, kind: 'info', title: event.title, msg, persistent: true });
  } else if (event.type === 'data' && Object.keys(event.tables).some((table) => /^(automation|engagement_signal)/.test(table)))
    void handlers._engLoad();
  before(event);
});
