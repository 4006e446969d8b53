import { formFoot, isTicked, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, field, radio, sectionHead, select } from '#core/page/kit.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { _cfgRead, _cfgSave, _cfgShown } from './form.ts';
import { _acsTest, _apolloTest } from './key-tests.ts';

const backends = [
  { value: 'api', label: 'PageSpeed Insights' },
  { value: 'local', label: 'On this computer' },
  { value: 'auto', label: 'Whichever is there' },
];

const key = (label: string, id: string, value: string | undefined, hint: string, press?: Call, deed = 'Test'): Html =>
  field({ label, type: 'password', value, hint, more: { id }, ...(press && { end: button({ label: deed, small: true, press }) }) });
const statusLine = (id: string): Html => html`<p id="${id}" class="says" role="status" hidden></p>`;
const number = (label: string, id: string, value: number, more = {}): Html =>
  field({ label, type: 'number', value, more: { id, min: 0, ...more } });

export async function openMainForm(place: HTMLElement): Promise<void> {
  const config = await _cfgRead();
  const scope = (label: string, value: string): Html =>
    radio({ label, value, name: 'cfgZoneDigestScope', checked: (config.zoneDigestScope ?? 'assigned') === value });
  place.innerHTML = card({
    title: 'Keys, audits and digests',
    body: html`${key('PageSpeed key', 'cfgPsiKey', config.psiApiKey, 'For audits of websites.', call('_requestApiKey', 'lighthouse'), 'Ask for one')}
      ${key('Apollo key', 'cfgApolloKey', config.apolloApiKey, 'For facts about companies and their people.', call('_apolloTest', element))}${statusLine('cfgApolloStatus')}
      ${key('US Census key', 'cfgCensusKey', config.censusApiKey, 'For facts about an area.', call('_acsTest', element))}${statusLine('cfgCensusStatus')}
      ${sectionHead({ title: 'Website audits' })}
      ${select({ label: 'Run by', value: config.psiBackend, choices: backends, more: { id: 'cfgPsiBackend' } })}
      ${number('At once', 'cfgPsiConcurrency', config.psiConcurrency ?? 3)}
      ${number('Again after days', 'cfgPsiRefresh', config.psiAutoRefreshDays ?? 0, { title: '0 for never' })}
      ${sectionHead({ title: 'Long runs' })}
      ${number('At once', 'cfgConcurrency', config.concurrency ?? 10)}${number('Further tries', 'cfgRetries', config.retries ?? 2)}
      ${number('Pause in ms', 'cfgDelay', config.delay ?? 350)}
      ${sectionHead({ title: 'Zones' })}
      <div class="acts">${checkbox({ label: 'Send the daily digest', checked: config.zoneDigestEnabled === true, more: { id: 'cfgZoneDigestEnabled' } })}
        ${scope('My zones', 'assigned')}${scope('All zones', 'all')}</div>
      ${number('At the hour', 'cfgZoneDigestHour', config.zoneDigestHour ?? 7, { max: 23 })}
      ${field({ label: 'Also to', value: config.zoneDigestEmails, more: { id: 'cfgZoneDigestEmails', placeholder: 'Addresses, with commas between' } })}
      <div class="acts">${checkbox({ label: 'Let the AI write its reads of zones by itself', checked: config.zoneReadsAuto !== false, more: { id: 'cfgZoneReadsAuto' } })}</div>
      <p id="cfgZoneReadsStatus" class="hint"></p>
      ${formFoot('cfgSaveStatus', button({ label: 'Save', kind: 'primary', press: call('saveConfig') }))}`,
  }).text;
  _cfgShown('cfgSaveStatus', given());
  void on._zvZoneReadsStatus();
}

const figures = {
  cfgZoneDigestHour: 'zoneDigestHour',
  cfgPsiConcurrency: 'psiConcurrency',
  cfgPsiRefresh: 'psiAutoRefreshDays',
  cfgConcurrency: 'concurrency',
  cfgRetries: 'retries',
  cfgDelay: 'delay',
} as const;

/** What the form says. */
function given(): ConfigChange {
  const whole = (id: string): number => parseInt(typed(id), 10);
  const hour = whole('cfgZoneDigestHour');
  return {
    psiApiKey: typed('cfgPsiKey') || null,
    apolloApiKey: typed('cfgApolloKey') || null,
    censusApiKey: typed('cfgCensusKey') || null,
    zoneDigestEmails: typed('cfgZoneDigestEmails'),
    zoneDigestScope: document.querySelector('[name=cfgZoneDigestScope][value=all]:checked') ? 'all' : 'assigned',
    zoneDigestHour: Number.isNaN(hour) ? 7 : Math.min(23, Math.max(0, hour)),
    zoneDigestEnabled: isTicked('cfgZoneDigestEnabled'),
    zoneReadsAuto: isTicked('cfgZoneReadsAuto'),
    psiBackend: (typed('cfgPsiBackend') || 'api') as 'api',
    psiConcurrency: whole('cfgPsiConcurrency') || 3,
    psiAutoRefreshDays: whole('cfgPsiRefresh') || 0,
    concurrency: whole('cfgConcurrency') || 10,
    retries: whole('cfgRetries') || 2,
    delay: whole('cfgDelay') || 350,
  };
}

/** Saves what was changed here, and only that: the digest has a dialog of its own beside the zones. */
async function saveConfig(): Promise<void> {
  const lines = ['Like really sure?', '100%?', 'This will overwrite your saved configuration.'];
  if (!(await on.showConfirm('Wait... Are you sure?', lines, 'Yes, save it'))) return;
  const saved = given();
  if (!(await _cfgSave(saved, 'cfgSaveStatus', { ms: 2000 }))) return;
  // A figure out of bounds was saved as another.
  for (const [id, key] of Object.entries(figures)) setValue(id, saved[key] ?? '');
  await on._zvZoneReadsStatus();
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    saveConfig(): Promise<void>;
    _apolloTest: typeof _apolloTest;
    _acsTest: typeof _acsTest;
  }
}
expose({ saveConfig, _apolloTest, _acsTest });
