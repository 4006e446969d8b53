import { ask } from '#core/page/ask.ts';
import { drawInto, formFoot, say } from '#core/page/form-lines.ts';
import { call, checked, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, toggle } from '#core/page/kit.ts';
import { _telemetryOn } from '../shared/config.ts';
import { pushUsageNow, usageSummary, type PushOutcome } from '../shared/heartbeat.ts';
import './telling.ts';
import './usage.css';
import { _zvUsageKindRows, _zvUsageMoreRows, headRows, rowsOf } from './report-rows.ts';

const status = 'usageReportStatus';

function row(label: string, value: unknown): Html {
  return html`<div><dt>${label}</dt><dd class="cut">${value}</dd></div>`;
}

export async function openUsageReport(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  place.innerHTML = card({
    title: 'Usage report',
    body: html`<p>The maker of zovira sees who uses the app by a report of counts: never the names, the mail or the notes in your book.</p>
      ${toggle({ label: 'Send usage reports', checked: _telemetryOn(config), change: call('_zvTelemetrySet', checked) })}
      ${toggle({ label: 'Count the miles that this computer travels', checked: on.isTravelCounted(), change: call('_zvTravelSet', element) })}
      <p class="hint">Your registration goes out whatever this says: your name, address, company and phone, and the version of the app.</p>
      <p id="usagePush"></p>
      <details>
        <summary>What this computer sends</summary>
        <div id="usageReportRows"></div>
      </details>
      ${formFoot(status, button({ label: 'Send now', kind: 'line', press: call('_zvUsagePushNow', element) }))}`,
  }).text;
  await showReport();
}

async function showReport(): Promise<void> {
  const answer = await ask(usageSummary, {});
  if (!answer.ok) return drawInto('usageReportRows', html`<p class="late" role="alert">${answer.error}</p>`);
  const { report, last } = answer;
  _zvUsagePushRender(last);
  const head = rowsOf(headRows, { ...report }, row);
  drawInto('usageReportRows', html`<dl class="facts">${head}${_zvUsageKindRows(report, row)}</dl>${_zvUsageMoreRows(report, row)}`);
}

export function _zvUsagePushRender(last: PushOutcome | undefined): void {
  const at = last && new Date(last.at).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' });
  const words = last?.ok
    ? `Last sent ${at}.`
    : last && `Not sent ${at}: ${(last.skipped || last.error || 'no reason was reported').replace(/\.$/, '')}.`;
  drawInto('usagePush', html`${words || 'Not sent since zovira was started.'}`);
}

export function _zvTravelSet(box: HTMLInputElement): void {
  if (on._statTravelToggle(box.checked)) return;
  box.checked = false;
  say(status, 'This window can’t tell where the computer is, so no miles are counted.', 'late');
}

export async function _zvTelemetrySet(isOn: boolean): Promise<void> {
  await on._cfgSave({ telemetry: isOn }, status, { ms: 2500 });
}

export async function _zvUsagePushNow(pressed?: HTMLButtonElement): Promise<void> {
  if (pressed) Object.assign(pressed, { disabled: true, textContent: 'Sending…' });
  const answer = await ask(pushUsageNow, {});
  if (pressed) Object.assign(pressed, { disabled: false, textContent: 'Send now' });
  const last = 'last' in answer ? answer.last : undefined;
  if (answer.ok && answer.sent)
    on.showToast({ kind: 'success', title: 'Reported', msg: 'This machine reached zovira and sent its usage row.' });
  else {
    const why = last?.skipped || last?.error || answer.error || 'No reason was reported.';
    on.showToast({ kind: 'error', title: 'It did not get through', msg: why });
  }
  // Without an answer nothing is known that the line doesn't say already.
  if (last) _zvUsagePushRender(last);
}

interface Own {
  _zvTelemetrySet: typeof _zvTelemetrySet;
  _zvTravelSet: typeof _zvTravelSet;
  _zvUsageKindRows: typeof _zvUsageKindRows;
  _zvUsageMoreRows: typeof _zvUsageMoreRows;
  _zvUsagePushNow: typeof _zvUsagePushNow;
  _zvUsagePushRender: typeof _zvUsagePushRender;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvTelemetrySet, _zvTravelSet, _zvUsageKindRows, _zvUsageMoreRows, _zvUsagePushNow, _zvUsagePushRender } satisfies Own);
