import { call, expose } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import * as usage from './api-usage.ts';

type Own = typeof usage;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(usage);

export function openApiUsage(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'AI usage',
    actions: button({ label: '+ Add User', small: true, press: call('_apiUsageAddUser') }),
    body: html`<div id="apiUsersTable"></div><p id="apiUsageList" class="muted"></p><div id="usageSummary"></div>`,
  }).text;
  return usage._apiUsageLoadUsers();
}
