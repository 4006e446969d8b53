import { ask } from '#core/page/ask.ts';
import { _setLogoState, pulse, writeLine, writeStep } from '#core/page/footer-line.ts';
import { stopAudits } from '#insight/research/shared/audit-runs.ts';
import { startWorker, stopWorker, type RunMode, type RunNews } from '../../shared/run.ts';
import { find } from '../import/state.ts';
import { drawReports } from './reports.ts';
import { run } from './state.ts';

export function selectMode(mode: RunMode): void {
  run.selectedMode = mode === 'main' ? 'all' : mode;
  for (const card of document.querySelectorAll<HTMLInputElement>('input[name=runMode]')) card.checked = card.value === run.selectedMode;
}

/** Says under the title how the run stands. */
export function setRunStatus(state: 'idle' | 'running' | 'error' | 'done', text: string): void {
  const line = find('runStatus');
  if (!line) return;
  line.textContent = text;
  line.className = state === 'error' ? 'late' : state === 'running' ? '' : 'muted';
}

function show(id: string, text: string): void {
  const place = find(id);
  if (place) place.textContent = text;
}

function drawCounts(): void {
  show('metricDomains', String(run.domainCount));
  show('metricEmails', String(run.emailCount));
  show('metricErrors', String(run.errorCount));
}

/** Sends the worker out; gives the sentence of a refusal. */
async function start(mode: RunMode): Promise<string> {
  const answer = await ask(startWorker, { mode });
  return answer.ok ? '' : answer.error || 'Failed to start';
}

export async function startRun(): Promise<void> {
  if (run.isRunning) return;
  Object.assign(run, { domainCount: 0, emailCount: 0, errorCount: 0, logTarget: 'logBox' });
  for (const metric of ['metricDomains', 'metricEmails', 'metricErrors', 'metricDuration']) show(metric, '—');
  find('logBox')?.replaceChildren();
  for (const id of ['logBox', 'runMetrics', 'runProgress']) find(id)?.removeAttribute('hidden');
  const refused = await start(run.selectedMode);
  if (!refused) return;
  setRunStatus('error', refused);
  // A run of another screen still goes on.
  if (!run.isRunning) find('runProgress')?.setAttribute('hidden', '');
}

/** Starts a run from the footer, without leaving the page. */
export async function quickRunScript(): Promise<void> {
  pulse('running');
  writeLine('starting...');
  run.logTarget = 'footerLog';
  if (!(await start('main'))) return;
  pulse('error');
  writeLine('error starting', 'var(--red)');
}

function showDuration(): void {
  show('metricDuration', `${((Date.now() - run.startTs) / 1000).toFixed(1)}s`);
}

/** Enters or leaves the running state, as the server reports the start and the end of a run. */
export function setRunning(isRunning: boolean, since: number = Date.now()): void {
  run.isRunning = isRunning;
  const [start, stop] = [find<HTMLButtonElement>('runBtn'), find<HTMLButtonElement>('stopBtn')];
  if (start) start.disabled = isRunning;
  if (stop) stop.hidden = !isRunning;
  if (run.durationTimer) clearInterval(run.durationTimer);
  run.durationTimer = null;
  if (isRunning) {
    run.startTs = since;
    run.durationTimer = setInterval(showDuration, 500);
    setRunStatus('running', 'Running...');
    _setLogoState('running');
    writeStep('Running...');
  } else {
    if (run.startTs) showDuration();
    _setLogoState('idle');
    writeLine('ready');
  }
}

/** The controls of the other screens that start runs. */
const others = [
  { run: 'lhRunBtn', stop: 'lhStopBtn', status: 'lhStatus', pulse: '', clears: true },
  { run: 'followupRunBtn', stop: 'followupStopBtn', status: 'followupStatus', pulse: 'followupPulse', clears: false },
];

export async function stopRun(): Promise<void> {
  // The audits of websites are a run of the server's own.
  await ask<object, object>(run._lhRunning ? stopAudits : stopWorker, {});
  setRunning(false);
  run._lhRunning = false;
  for (const { run: start, stop, status, pulse: dot, clears } of others) {
    find<HTMLButtonElement>(start)?.removeAttribute('disabled');
    find(stop)?.setAttribute('hidden', '');
    const [line, mark] = [find(status), dot && find(dot)];
    if (mark) mark.className = 'pulse';
    if (!line) continue;
    line.textContent = 'Stopped';
    line.style.color = 'var(--muted)';
    if (clears) setTimeout(() => line.replaceChildren(), 3000);
  }
}

/** Follows what the server says of a run, whichever window started it. */
export function followRun(news: RunNews): void {
  if (news.state === 'started') return setRunning(true);
  if (news.state === 'going') {
    Object.assign(run, { domainCount: news.domains, emailCount: news.emails, errorCount: news.errors });
    return drawCounts();
  }
  setRunning(false);
  setRunStatus(news.error ? 'error' : 'done', news.error ?? (news.isStopped ? 'Stopped' : 'Done'));
  find('runProgress')?.setAttribute('hidden', '');
  void drawReports();
}
