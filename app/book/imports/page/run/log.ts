import { find } from '../import/state.ts';
import { run } from './state.ts';

/** Lines of the worker that mean nothing while it only audits websites. */
function isNoise(text: string): boolean {
  return /running in mode|seq.*only/i.test(text) && !/lighthouse|audit|\.eml|perf|diag/i.test(text);
}

function countAudits(text: string): void {
  const status = find('lhStatus');
  const say = (words: string): void => void (status && (status.textContent = words));
  if (/auditing|psi|lighthouse/i.test(text) && /https?:\/\//i.test(text)) say(`Auditing... (${(run._lhAuditCount += 1)} done)`);
  if (/\.eml.*saved|saved.*\.eml|eml.*writ/i.test(text)) say(`Writing emails... (${(run._lhEmlCount += 1)} .eml files)`);
}

function countUpload(text: string): void {
  const [counter, bar, label] = [find('uploadCounter'), find('uploadProgressBar'), find('uploadProgressLabel')];
  const count = (Number(counter?.textContent) || 0) + 1;
  if (counter) counter.textContent = String(count);
  if (bar) bar.style.width = `${Math.min(95, count)}%`;
  if (label) label.textContent = text.replace('STATUS:', '').trim().slice(0, 50);
}

/** The longest that a log gets on the page; its first lines go. */
const mostLines = 2000;

/** Adds a line to the log of the screen that started the run. */
export function appendLog(text: string, level = 'info'): void {
  if (!text || (run._lhRunning && isNoise(text))) return;
  const target = find(run.logTarget) ?? find('logBox');
  if (!target) return;
  target.hidden = false;
  if (run._lhRunning) countAudits(text);
  const line = document.createElement('div');
  line.className = `log-${level}`;
  line.textContent = text;
  target.append(line);
  if (target.childElementCount > mostLines) target.firstElementChild?.remove();
  target.scrollTop = target.scrollHeight;
  if (target.id === 'uploadLog' && text.includes('STATUS:')) countUpload(text);
}
