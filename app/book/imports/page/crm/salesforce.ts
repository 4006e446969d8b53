import { formFoot } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, checkbox, field } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { salesforceCallback } from '#mail/mailbox/shared/sign-ins.ts';
import { salesforceObjects } from '../../shared/salesforce-fields.ts';
import * as actions from './salesforce-actions.ts';
import './salesforce.css';

type Own = typeof actions;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(actions);

export async function openSalesforce(place: HTMLElement): Promise<void> {
  const { sfLoginHost, sfClientId, sfClientSecret, sfObjects } = await on._cfgRead();
  const objects = salesforceObjects.map(
    (
      key,
    ) => html`<div class="row">${checkbox({ label: capital(key), checked: sfObjects?.[key] !== false, more: { id: `cfgSfObj${capital(key)}` } })}<span class="grow"></span>
      ${button({ label: 'Fields…', small: true, press: call('sfOpenFieldMap', key), more: { 'aria-label': `Fields of ${key}` } })}</div>`,
  );
  place.innerHTML = card({
    title: 'Salesforce',
    body: html`<p>Make a connected app in your org, with the callback address <code>http://localhost:${location.port}${salesforceCallback.path}</code>.</p>
      ${field({ label: 'Login address', type: 'url', value: sfLoginHost, more: { id: 'cfgSfLoginHost', placeholder: 'https://login.salesforce.com' } })}
      ${field({ label: 'Consumer key', value: sfClientId, more: { id: 'cfgSfClientId' } })}
      ${field({ label: 'Consumer secret', type: 'password', value: sfClientSecret, more: { id: 'cfgSfClientSecret' } })}
      ${objects}
      ${formFoot(
        'cfgSfStatus',
        button({ label: 'Save', kind: 'line', press: call('saveSfConfig') }),
        button({ label: 'Connect Salesforce', kind: 'line', press: call('connectSf') }),
        button({ label: 'Pull changes', press: call('sfSyncNow', false) }),
        button({ label: 'Full re-pull', press: call('sfSyncNow', true) }),
      )}`,
  }).text;
  actions._sfFormDrawn();
  await actions.refreshSfStatus();
}
