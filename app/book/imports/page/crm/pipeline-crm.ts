import { ask } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, checkbox, field } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import {
  pipelineImport,
  pipelineSave,
  pipelineStatus,
  pipelineTest,
  type PipelineOutcome,
  type PipelineStatus,
  type PipelineTested,
} from '../../shared/pipeline-crm.ts';

const [cardId, tokenId, keyId, status] = ['cfgPipelineCrmCard', 'cfgPipelineCrmToken', 'cfgPipelineCrmKey', 'cfgPipelineCrmStatus'];
const lists = ['companies', 'people', 'deals', 'notes'] as const;
const askEveryMs = 1500;
let watching: ReturnType<typeof setTimeout> | undefined;

function setBusy(isBusy: boolean): void {
  for (const one of document.querySelectorAll<HTMLButtonElement>(`#${cardId} button`)) one.disabled = isBusy;
}

/** What was saved is never shown, nor sent, again. */
function markSaved(id: string): void {
  const secret = document.getElementById(id);
  if (secret) Object.assign(secret, { value: '', placeholder: `Saved. Paste a new ${id === tokenId ? 'token' : 'key'} to replace it.` });
}

function testedLine({ who, counts, late }: PipelineTested): string {
  const held = lists.flatMap((list) => (typeof counts[list] === 'number' ? `${counts[list].toLocaleString()} ${list}` : []));
  const slow = late.length
    ? ` Pipeline was slow to count the ${late.join(' and ')} (a large account); Preview and Import still work, and take longer.`
    : '';
  return `✓ Connected${who ? ` as ${who}` : ''}.${held.length ? ` It holds ${held.join(', ')}.` : ''}${slow}`;
}

const stoppedLine = ({ error, line }: PipelineOutcome): string => `${error || 'The import stopped.'}${line ? ` So far: ${line}` : ''}`;

function tellOutcome(last: PipelineOutcome): void {
  const { ok, dryRun, line, errors, fieldsLine } = last;
  if (!ok) return say(status, stoppedLine(last), 'late');
  const unread = errors ? ` (${errors} records could not be read)` : '';
  say(status, `✓ ${dryRun ? 'Preview, nothing saved. ' : 'Imported. '}${line}${unread}${fieldsLine ? ` — ${fieldsLine}` : ''}`, 'ok');
  if (!dryRun) on.showToast({ kind: 'success', title: 'Pipeline CRM import finished' });
}

function tellStep({ dryRun, step, line }: PipelineStatus): void {
  say(status, `${dryRun ? 'Preview: ' : 'Importing: '}${step || 'working'}… ${line}`);
}

/** Follows the run, which lives in the server, until it has ended. */
function watch(): void {
  clearTimeout(watching);
  const turn = (watching = setTimeout(async () => {
    const answer = await ask(pipelineStatus, {});
    if (watching !== turn) return;
    if (answer.ok && answer.running) tellStep(answer);
    if (!answer.ok || answer.running) return watch();
    setBusy(false);
    if (answer.last) tellOutcome(answer.last);
  }, askEveryMs));
}

/** Every button saves first. `then` answers true when the card is to stay busy. */
async function press(words: string, then: () => Promise<boolean | void> | void): Promise<void> {
  setBusy(true);
  say(status, words);
  const [token, appKey] = [typed(tokenId), typed(keyId)];
  const saved = await ask(pipelineSave, { token, appKey });
  if (saved.ok && token) markSaved(tokenId);
  if (saved.ok && appKey) markSaved(keyId);
  if (!saved.ok) say(status, saved.error || 'Could not save', 'late');
  if (!saved.ok || !(await then())) setBusy(false);
}

async function test(): Promise<void> {
  const answer = await ask(pipelineTest, {});
  say(status, answer.ok ? testedLine(answer) : answer.error || 'Test failed', answer.ok ? 'ok' : 'late');
}

async function start(dryRun: boolean): Promise<boolean> {
  const what = Object.fromEntries(
    lists.map((list) => [list, document.querySelector<HTMLInputElement>(`#${cardId} [name=${list}]`)?.checked ?? true]),
  );
  const answer = await ask(pipelineImport, { what, dryRun });
  if (answer.ok) watch();
  else say(status, answer.error || 'Could not start', 'late');
  return answer.ok;
}

const actions: Record<string, () => Promise<void>> = {
  Save: () => press('', () => say(status, '✓ Saved', 'ok')),
  Test: () => press('Asking Pipeline CRM…', test),
  Preview: () => press('Starting the preview…', () => start(true)),
  Import: () => press('Starting the import…', () => start(false)),
};

export async function openPipelineCrm(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Pipeline CRM',
    more: { id: cardId },
    body: html`<p>Brings your Pipeline CRM account over, one way. A preview only counts what would come.</p>
      ${field({ label: 'API token', type: 'password', more: { id: tokenId } })}${field({ label: 'App key', type: 'password', more: { id: keyId } })}
      <div class="acts">${lists.map((list) => checkbox({ label: capital(list), name: list, checked: true }))}</div>
      <div class="acts">${Object.keys(actions).map((label) => button({ label, kind: 'line' }))}</div>
      <p id="${status}" class="says" role="status"></p>`,
  }).text;
  for (const one of place.querySelectorAll('button')) one.addEventListener('click', () => void actions[one.textContent]?.());
  const answer = await ask(pipelineStatus, {});
  if (!answer.ok) return;
  const { connected, running, last } = answer;
  if (connected && !typed(tokenId)) markSaved(tokenId);
  if (running) {
    setBusy(true);
    tellStep(answer);
    watch();
  } else if (last?.line || last?.error) {
    const run = ['Last', last.dryRun ? 'preview' : 'import', _cfDayOf(last.at)].join(' ').trim();
    say(status, last.ok ? `${run}: ${last.line}` : `${run}: ${stoppedLine(last)}`, last.ok ? undefined : 'late');
  }
}
