import { wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { type Progress, readImportProgress } from '../shared/import-progress.ts';

let underWay = 0;
let timer: ReturnType<typeof setTimeout> | undefined;
/** Counts the times that all was done: an answer from before begins no second round of questions. */
let ended = 0;

function bar(): HTMLElement {
  const found = document.getElementById('zvImpBar');
  if (found) return found;
  document.body.insertAdjacentHTML(
    'beforeend',
    html`<div id="zvImpBar" class="imp" role="status">
      <span id="zvImpTxt">Importing...</span>
      <span class="track"><i id="zvImpFill" style="width:0"></i></span>
      <span class="muted sm">You can keep working while it runs.</span>
    </div>`.text,
  );
  return document.getElementById('zvImpBar') as HTMLElement;
}

function draw(progress: Progress): void {
  const shown = bar();
  const text = shown.querySelector('#zvImpTxt');
  const fill = shown.querySelector<HTMLElement>('#zvImpFill');
  if (!progress.running || !progress.total || !text || !fill) return;
  const { done, total } = progress;
  text.textContent = `Importing ${done.toLocaleString()} of ${total.toLocaleString()} rows`;
  fill.style.width = `${Math.min(100, Math.round((100 * done) / total))}%`;
}

async function poll(read: typeof fetch): Promise<void> {
  const since = ended;
  const progress = await read(readImportProgress.path)
    .then((answer) => answer.json() as Promise<Progress>)
    .catch(() => undefined);
  if (!underWay || since !== ended) return;
  if (progress) draw(progress);
  timer = setTimeout(() => void poll(read), 800);
}

function settled(): void {
  if (--underWay) return;
  ended++;
  clearTimeout(timer);
  timer = undefined;
  document.getElementById('zvImpBar')?.remove();
}

/** A spreadsheet that takes longer to import than a moment shows how far it is. */
wrap('fetch', 'import progress', (before) => (input, init) => {
  const answer = before(input, init);
  const address = input instanceof Request ? input.url : String(input);
  const method = init?.method ?? (input instanceof Request ? input.method : 'GET');
  if (method.toUpperCase() !== 'POST' || !address.includes('/api/save-upload')) return answer;
  underWay++;
  timer ??= setTimeout(() => void poll(before), 600);
  answer.then(settled, settled);
  return answer;
});
