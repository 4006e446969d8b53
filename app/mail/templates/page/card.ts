import { call, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { onMac } from '#core/page/on-mac.ts';
import { registerSection } from '#core/page/sections.ts';

registerSection({
  type: 'email_oneoff',
  label: 'One-off email',
  desc: 'Write to any contact, or make message files for the people of the record',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 3 },
  headerActions: () =>
    html`${onMac && button({ label: 'Outlook', icon: 'search', small: true, press: call('_outlookSearch') })}
      ${button({ label: 'Message files', icon: 'file', small: true, press: call('_oneoffOpen') })}`,
  renderEntity({ _idp = '' }) {
    const results = `${_idp}oneoffResults`;
    const more = { placeholder: 'Find a contact to write to' };
    return html`<div class="oneoff-search">${field({ label: 'To', bare: true, input: call('_oneoffContactSearch', value, results), more })}</div><div id="${results}"></div>`;
  },
});
