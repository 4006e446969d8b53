import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, empty, pageHead } from '#core/page/kit.ts';
import type { RunMode } from '../../shared/run.ts';
import { find } from '../import/state.ts';
import { drawReports } from './reports.ts';
import { setRunning } from './run.ts';
import { run } from './state.ts';
import '../with-side.css';
import './run.css';

const modes: readonly (readonly [mode: RunMode, name: string, says: string])[] = [
  ['all', 'Main', 'Does all of this, one after another'],
  ['detect', 'Detect', 'Reads websites for what records lack'],
  ['audit', 'Audit', 'Checks that the websites answer, and how'],
  ['sync', 'Sync', 'Lets queued emails follow the contacts’ status'],
  ['followups', 'Follow-ups', 'Writes the emails that are due'],
  ['reports', 'Reports', 'Sums up accounts, people and deals'],
];

function modeCard([mode, name, says]: (typeof modes)[number]): Html {
  const own = {
    type: 'radio',
    class: 'radio',
    name: 'runMode',
    value: mode,
    checked: mode === run.selectedMode,
    onchange: call('selectMode', mode),
  };
  return html`<label class="li"><input${attributes(own)} /><span class="two"><span>${name}</span><span>${says}</span></span></label>`;
}

function metric(id: string, name: string): Html {
  return html`<div><dt>${name}</dt><dd class="num" id="${id}">—</dd></div>`;
}

function content(): Html {
  const actions = [
    button({ label: 'Stop', icon: 'stop', press: call('stopRun'), more: { id: 'stopBtn', hidden: !run.isRunning } }),
    button({ label: 'Run', icon: 'play', kind: 'primary', disabled: run.isRunning, press: call('startRun'), more: { id: 'runBtn' } }),
  ];
  return html`<div class="with-side">
    ${pageHead({ title: 'Run', actions })}
    <div class="tools"><span id="runStatus" role="status" class="muted">${run.isRunning ? 'Running...' : 'Nothing is running.'}</span></div>
    <div class="map2">
      <div>
        <div id="runStart">${empty({ text: 'The log of a run stands here, and stays until the next one.' })}</div>
        <dl class="run-metrics" id="runMetrics" hidden>${metric('metricDomains', 'Domains')}${metric('metricEmails', 'Emails')}${metric('metricErrors', 'Errors')}${metric('metricDuration', 'Duration')}</dl>
        <span class="track moving" id="runProgress" hidden><i></i></span>
        <div class="run-log" id="logBox" role="log" tabindex="0" aria-label="Log" hidden></div>
        <section class="card" id="reportViewer" hidden></section>
      </div>
      <aside>
        ${card({ title: 'What to do', body: html`<div role="radiogroup" aria-label="What to do">${modes.map(modeCard)}</div>` })}
        ${card({ title: 'Reports', body: html`<div id="runReports"></div>` })}
      </aside>
    </div>
  </div>`;
}

/** Shows the panel as it was left: the log of a run stays until the next one. */
export async function openRun(place: HTMLElement): Promise<void> {
  if (!find('logBox')) place.innerHTML = content().text;
  const since = await drawReports();
  // Whoever opens a window meanwhile can stop the run, too.
  if (since && !run.isRunning) setRunning(true, since);
}
