import { call, checked, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, row, partHead, toggle } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { projectFrom } from '../../shared/firebase.ts';
import { exportWebsite } from '../../shared/website-routes.ts';
import { addressField } from './fields.ts';
import { S } from './state.ts';

export const timeOf = (at: string): string => new Date(at).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' });

/** What to tell of photos that a publish could not find; empty when there are none. */
export function leftOut({ length }: readonly string[]): string {
  if (!length) return '';
  const [were, them] = length === 1 ? ['was', 'it'] : ['were', 'them'];
  return `${counted(length, 'photo')} ${were} not found and left out. Add ${them} again in the builder.`;
}

function keyPart(): Html {
  const firebase = S.status?.firebase;
  if (!firebase?.hasKey)
    return empty({
      text: 'Your site is published to your own Firebase project. Its key lets zovira do that.',
      action: button({ label: 'Choose the key file', small: true, press: call('_wsKeyFile') }),
    });
  return row({
    title: firebase.clientEmail,
    detail: `Publishes to the project ${firebase.projectId}`,
    actions: html`${button({ label: 'Another key', small: true, press: call('_wsKeyFile') })}${button({ label: 'Remove', small: true, press: call('_wsKeyClear') })}`,
  });
}

function formsPart(): Html {
  const { on = false, canMint = false } = S.status?.forms ?? {};
  if (on) return row({ title: 'Forms are on', detail: 'What people send lands in Leads.' });
  const action = canMint
    ? button({ label: 'Turn on forms', small: true, press: call('_wsFormsOn', element) })
    : button({ label: 'Open Settings', small: true, press: call('_wsWzSettings') });
  return empty({
    text: canMint ? 'Forms are off; your site shows your email instead.' : 'Forms need your email verified in zovira first (Settings).',
    action,
  });
}

export function publishTab(): Html {
  const { id, publish } = S.site!;
  const { lastAt, lastUrl, lastError, lastErrorAt } = publish;
  return html`${partHead({ title: 'Online' })}
    ${
      lastAt
        ? row({ title: lastUrl ?? '', detail: `Published ${timeOf(lastAt)}`, press: call('_wsWzOpen', lastUrl ?? '') })
        : empty({ text: 'Not online yet.', action: button({ label: 'Show me how', small: true, press: call('_wsWizard', 'launch') }) })
    }
    ${lastError && html`<p class="ws-trouble" role="alert">${lastErrorAt && `${timeOf(lastErrorAt)}: `}${lastError}</p>`}
    <div class="row ws-acts">
      ${button({ label: 'Publish now', press: call('_wsPublish', element) })}
      <a class="btn" href="${exportWebsite.path}?id=${encodeURIComponent(id)}" download>Download the site (.zip)</a>
    </div>
    ${toggle({ label: 'Keep it up to date with your records', checked: publish.autoPublish === true, change: call('_wsSet', 'site|publish.autoPublish', checked) })}
    ${partHead({ title: 'Firebase Hosting' })} ${keyPart()}
    <div class="ws-fields">
      ${field({
        label: 'Hosting site name',
        value: publish.firebaseSite ?? '',
        over: true,
        full: true,
        input: call('_wsSet', 'site|publish.firebaseSite', value),
        more: { id: 'wsFbSite', placeholder: projectFrom(S.status?.suggestSite ?? '') || 'your-site-1a2b3' },
      })}
      ${addressField('Your own domain', 'site|domain')}
    </div>
    <div class="row ws-acts">${button({ label: 'Check the connection', small: true, press: call('_wsTest', element) })}<span id="wsTestOut" role="status"></span></div>
    ${partHead({ title: 'Forms' })} ${formsPart()}
    ${partHead({ title: 'This site' })}
    <div class="row ws-acts">
      ${button({ label: 'Make another site', small: true, press: call('_wsAnother') })}
      ${button({ label: 'Delete this site', kind: 'danger', small: true, press: call('_wsDelete') })}
    </div>`;
}
