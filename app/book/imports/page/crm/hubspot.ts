import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, checkbox, field } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { hubspotImport, hubspotKinds, hubspotTest, type HubspotKind, type HubspotReport } from '../../shared/hubspot.ts';

const status = 'cfgHubspotStatus';
const boxOf = (kind: HubspotKind): string => `cfgHubspot${capital(kind)}`;

export async function openHubspot(place: HTMLElement): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) throw new Error(String(config.error));
  place.innerHTML = card({
    title: 'HubSpot',
    body: html`<p>Brings in what HubSpot has and your book has not. Make a private app there that may read these, and paste its token.</p>
      ${field({ label: 'Token', type: 'password', value: config.hubspotToken, more: { id: 'cfgHubspotToken', placeholder: 'pat-…' } })}
      <div class="acts">${hubspotKinds.map((kind) => checkbox({ label: capital(kind), checked: true, more: { id: boxOf(kind) } }))}</div>
      <div class="acts">
        ${button({ label: 'Save', kind: 'line', press: call('_hsSave', element) })}${button({ label: 'Test', kind: 'line', press: call('_hsTest', element) })}
        ${button({ label: 'Import from HubSpot', kind: 'line', press: call('_hsImport', element) })}
      </div>
      <p id="${status}" class="says" role="status"></p>`,
  }).text;
  void on._cfgShown(status, given());
}

/** An emptied field forgets the token; one that still shows its mask keeps it. */
const given = (): ConfigChange => ({ hubspotToken: typed('cfgHubspotToken') || null });

async function _hsSave(pressed?: HTMLButtonElement): Promise<boolean> {
  const answer = await on._cfgStore(status, given());
  if (!answer.ok) say(status, `Save failed: ${answer.error}`, 'late');
  else if (pressed) say(status, '✓ Saved', 'ok');
  return answer.ok;
}

async function _hsTest(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  say(status, 'Testing…');
  if (await _hsSave()) {
    const answer = await ask(hubspotTest, {});
    say(status, answer.ok ? '✓ Connected' : answer.error || 'Failed', answer.ok ? 'ok' : 'late');
  }
  pressed.disabled = false;
}

function reportLine(report: HubspotReport): string {
  const lines = hubspotKinds.map((kind) => {
    const { created = 0, matched } = report[kind] ?? {};
    return `${capital(kind)}: ${created} new${matched ? ` (${matched} already here)` : ''}`;
  });
  const cut = hubspotKinds.filter((kind) => report[kind]?.cut);
  return (
    lines.join(' · ') + (cut.length ? `. Only the first 3,000 ${cut.join(' and ')} were read: Migrate & sync brings over all of them.` : '')
  );
}

async function _hsImport(pressed: HTMLButtonElement): Promise<void> {
  const what = Object.fromEntries(
    hubspotKinds.map((kind) => [kind, document.querySelector<HTMLInputElement>(`#${boxOf(kind)}`)?.checked ?? false]),
  );
  const done = atWork(pressed, 'Importing…');
  say(status, 'Pulling from HubSpot — large portals can take a minute…');
  const answer = (await _hsSave()) && (await ask(hubspotImport, { what }));
  done();
  if (!answer) return;
  const msg = answer.ok ? reportLine(answer.report) : answer.error || 'Import failed';
  say(status, answer.ok ? `✓ ${msg}` : msg, answer.ok ? 'ok' : 'late');
  on.showToast(
    answer.ok ? { kind: 'success', title: 'HubSpot import complete', msg } : { kind: 'error', title: 'HubSpot import failed', msg },
  );
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _hsSave(pressed?: HTMLButtonElement): Promise<boolean>;
    _hsTest(pressed: HTMLButtonElement): Promise<void>;
    _hsImport(pressed: HTMLButtonElement): Promise<void>;
  }
}
expose({ _hsSave, _hsTest, _hsImport });
