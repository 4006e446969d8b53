import { ask } from '#core/page/ask.ts';
import { drawInto, rewriteInto, typed } from '#core/page/form-lines.ts';
import { call, checked, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, facts, field, figure, pageHead, sectionHead, toggle, tryAgain } from '#core/page/kit.ts';
import { panelOf } from '#core/page/panels.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { capital } from '#core/shared/capital.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import {
  buildMemory,
  kindLabel,
  memoryAsk,
  memorySearch,
  memoryStatus,
  ownOrg,
  type Hit,
  type MemoryJob,
  type MemoryStatus,
} from '../shared/memory.ts';
import './memory.css';

const glyphs = new Map(
  Object.entries({
    email: '✉',
    email_send: '↗',
    note: '✎',
    transcript: '▶',
    clip: '🌐',
    document: '📄',
    opportunity: '$',
    contact: '●',
    company: '■',
    activity: '◐',
    corp_journal: '👥',
    product: '📦',
    competitor: '⚔',
    org: '🏢',
  }),
);
const _memKindIcon = (kind: string): string => glyphs.get(kind) ?? '·';

const disable = (id: string, isOff: boolean): unknown => document.getElementById(id)?.toggleAttribute('disabled', isOff);

export async function openMemory(place: HTMLElement): Promise<void> {
  // What was asked stays while the user reads a source and comes back.
  if (!place.querySelector('#memQ')) {
    const index = button({ label: 'Index now', icon: 'refresh', small: true, press: call('_memIndex'), more: { id: 'memIndexBtn' } });
    place.innerHTML = html`${pageHead({ title: 'Memory' })}
      <div class="memory">
        <div>
          <div class="memory-ask">
            ${field({ label: 'Question', bare: true, more: { id: 'memQ', placeholder: 'What did they say about the delivery date?' } })}
            ${button({ label: 'Search', icon: 'search', press: call('_memSearch') })}${button({ label: 'Ask', kind: 'primary', press: call('_memAsk'), more: { id: 'memAskBtn' } })}
          </div>
          <div id="memAnswer" role="status" hidden></div>
          <div id="memHits">${empty({ text: 'Mail, notes, calls, documents and records are found by what they mean, whatever words they use.' })}</div>
        </div>
        <aside>${card({ title: 'Index', actions: index, body: html`<div id="memStatus"></div><p id="memProgress" class="muted sm" role="status"></p>` })}</aside>
      </div>`.text;
    place.querySelector<HTMLElement>('#memQ')!.onkeydown = (press) => void (press.key === 'Enter' && _memAsk());
  }
  place.querySelector<HTMLElement>('#memQ')!.focus();
  await _memLoadStatus();
}

function statusHtml({ counts, why, lastIndexAt, autoIndex }: MemoryStatus): Html {
  const kinds = Object.entries(counts).map(([kind, passages]): [string, Html] => [
    capital(kindLabel(kind)),
    figure(passages.toLocaleString()),
  ]);
  return html`${kinds.length ? facts([...kinds, ['Last built', nearDay(lastIndexAt)]]) : empty({ text: 'Nothing is indexed yet.' })}
    <p class="muted sm">${why}</p>
    <div class="memory-auto">${toggle({ label: 'Index what is new every hour', checked: autoIndex, change: call('_memAutoSet', checked) })}</div>`;
}

export async function _memLoadStatus(): Promise<void> {
  const answer = await ask(memoryStatus, {});
  rewriteInto(
    'memStatus',
    answer.ok ? statusHtml(answer) : empty({ text: answer.error, action: tryAgain(call('_memLoadStatus')), alert: true }),
  );
  if (answer.ok && answer.job.running) void _memPollJob();
}

export async function _memAutoSet(memAutoIndex: boolean): Promise<void> {
  const answer = await ask(writeConfig, { memAutoIndex });
  if (answer.ok) return;
  on.showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
  wasTouched(document.getElementById('memStatus'));
  await _memLoadStatus();
}

export async function _memIndex(): Promise<void> {
  disable('memIndexBtn', true);
  drawInto('memProgress', html`Starting…`);
  const answer = await ask(buildMemory, {});
  if (!answer.ok) {
    disable('memIndexBtn', false);
    drawInto('memProgress', '');
    return void on.showToast({ kind: 'error', title: 'Could not start indexing', msg: answer.error });
  }
  if (answer.alreadyRunning) {
    const minutes = Math.round((Date.now() - answer.startedAt) / 60_000);
    const msg = `${answer.phase || 'working'} · ${answer.embedded} / ${answer.total}${minutes ? ` · started ${minutes} min ago` : ''}`;
    on.showToast({ kind: 'info', title: 'Indexing is already running', msg });
  }
  await _memPollJob();
}

function progressOf({ phase, embedded, total, removed }: MemoryJob): string {
  if (phase === 'wipe') return `Clearing the old index… ${removed.toLocaleString()}${total ? ` / ${total.toLocaleString()}` : ''} rows`;
  if (phase === 'scan' || phase === 'starting') return phase === 'scan' ? 'Reading your history… ' : 'Starting…';
  return `Embedding ${embedded} / ${total} passages (${total ? Math.round((embedded / total) * 100) : 0}%)`;
}

function tellEnd(job: MemoryJob): void {
  if (job.error) return void on.showToast({ kind: 'error', title: 'Indexing failed', msg: job.error });
  const { embedded, skipped, removed } = job.result ?? job;
  const line = `${embedded.toLocaleString()} embedded · ${skipped.toLocaleString()} unchanged · ${removed.toLocaleString()} removed${job.result?.model ? ` · ${job.result.model}` : ''}`;
  drawInto('memProgress', html`${line}`);
  if (embedded || removed) on.showToast({ kind: 'success', title: job.result?.rebuilt ? 'Memory rebuilt' : 'Memory indexed', msg: line });
  else on.showToast({ kind: 'warning', title: 'Nothing was re-embedded', msg: `${line} — the index did not change.` });
}

let isFollowing = false;

/** Follows the build to its end. It goes on without the screen. */
export async function _memPollJob(): Promise<void> {
  if (isFollowing) return;
  isFollowing = true;
  disable('memIndexBtn', true);
  let job: MemoryJob | undefined;
  do {
    await new Promise((due) => setTimeout(due, job ? 900 : 700));
    const answer = await ask(memoryStatus, {});
    job = answer.ok ? answer.job : undefined;
    drawInto('memProgress', html`${job?.running && progressOf(job)}`);
  } while (job?.running);
  isFollowing = false;
  disable('memIndexBtn', false);
  if (job) tellEnd(job);
  await _memLoadStatus();
}

/** A mail's text begins with its subject and addresses, which would fill the card. */
function wordsOf({ kind, title, text }: Hit): string {
  const hasHead = ['email', 'email_send'].includes(kind) && text.startsWith(title);
  return (hasHead && text.split('\n\n').slice(1).join(' ')) || text;
}

/** The hits on screen: card i and the citation [i + 1] open hit i. */
let _memCited: Hit[] = [];

export function _memRenderHits(hits: Hit[] = [], heading = 'Sources'): void {
  _memCited = hits;
  const cards = hits.map((hit, at) => {
    const { kind, title, company, date, score } = hit;
    return html`<button type="button" class="memory-hit" onclick="${call('_memOpenSource', at)}">
      ${figure(`[${at + 1}]`, 'muted')}
      <span class="grow">
        <span class="cut mid">${_memKindIcon(kind)} ${title || '(untitled)'}</span>
        <span class="cut muted sm">${[kindLabel(kind), company, localDayOf(date)].filter(Boolean).join(' · ')}</span>
        <span class="memory-passage">${wordsOf(hit).slice(0, 190)}</span>
      </span>
      ${figure(`${Math.round(score * 100)}%`, 'muted')}
    </button>`;
  });
  drawInto('memHits', hits.length ? html`${sectionHead({ title: heading })}${cards}` : '');
}

function showAnswer(content?: Html): void {
  drawInto('memAnswer', content ?? '');
  document.getElementById('memAnswer')?.toggleAttribute('hidden', !content);
}

/** Counts the questions, so that the answer to an earlier one is dropped. */
let asked = 0;

export async function _memSearch(): Promise<void> {
  const q = typed('memQ');
  if (!q) return document.getElementById('memQ')?.focus();
  const own = ++asked;
  showAnswer();
  drawInto('memHits', empty({ text: 'Searching…' }));
  const answer = await ask(memorySearch, { q, k: 10, mode: on._zvUiMode() });
  if (own !== asked) return;
  _memRenderHits(answer.ok ? answer.hits : [], answer.ok ? `${answer.hits.length} passages, closest first` : '');
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Search failed', msg: answer.error });
  else if (answer.note) drawInto('memHits', empty({ text: html`<span class="soon">${answer.note}</span>` }));
}

/** Models also write "[1, 2]", and words in bold. */
function withCitations(answer: string): Html {
  const pieces = answer
    .replaceAll('**', '')
    .replace(/\[(\d+(?:, ?\d+)+)\]/g, (_, all: string) =>
      all
        .split(',')
        .map((one) => `[${one.trim()}]`)
        .join(''),
    )
    .split(/\[(\d+)\]/)
    .map((piece, at) =>
      at % 2 ? html`<button type="button" onclick="${call('_memOpenSource', Number(piece) - 1)}">[${piece}]</button>` : piece,
    );
  return html`${pieces}`;
}

export async function _memAsk(): Promise<void> {
  const q = typed('memQ');
  if (!q) return document.getElementById('memQ')?.focus();
  const own = ++asked;
  disable('memAskBtn', true);
  showAnswer(html`<span class="muted">Reading your history…</span>`);
  _memRenderHits();
  const answer = await ask(memoryAsk, { q, k: 10, mode: on._zvUiMode() });
  disable('memAskBtn', false);
  if (own !== asked) return;
  if (!answer.ok) {
    showAnswer();
    return void on.showToast({ kind: 'error', title: 'Could not answer', msg: answer.error });
  }
  showAnswer(
    answer.answer
      ? withCitations(answer.answer)
      : html`<span class="soon">${answer.note || 'Nothing in your history matched that.'}</span>`,
  );
  _memRenderHits(answer.cited, 'Sources — click a citation or a card to open the record');
}

/** A note has no page of its own: it opens on that of its account. */
async function openNote({ refId, companyId }: Hit): Promise<void> {
  await on.openCompanyById(companyId);
  if (on._entityDetailState?.id === companyId) on._zvNoteJumpTo(refId);
}

function openerOf(hit: Hit): unknown {
  const { kind, refId, title, companyId } = hit;
  if (kind === 'email' || kind === 'email_send') return on._memOpenEmailWhenReady(refId, { companyId });
  if (kind === 'company') return on.openCompanyById(refId);
  if (kind === 'contact' || kind === 'opportunity' || kind === 'transcript') return on._openEntityPage(kind, refId);
  if (kind === 'document') return on._zvTlDocOpen(refId, title, '');
  if (companyId === ownOrg && panelOf('organization')) return on.goPanel('organization');
  if (kind === 'note' && companyId) return openNote(hit);
  if (companyId && companyId !== ownOrg) return on.openCompanyById(companyId);
  // A note that the phone could not file waits there.
  if (kind === 'note' && panelOf('company-hub')) return on.goPanel('company-hub');
  return on.showToast({ kind: 'info', title: 'No page for this source', msg: `${kind} · ${title || refId}` });
}

export async function _memOpenSource(at: number): Promise<void> {
  try {
    if (_memCited[at]) await openerOf(_memCited[at]);
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Could not open the source', msg: (error as Error).message });
  }
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _memAsk: typeof _memAsk;
    _memAutoSet: typeof _memAutoSet;
    _memIndex: typeof _memIndex;
    _memLoadStatus: typeof _memLoadStatus;
    _memOpenSource: typeof _memOpenSource;
    _memPollJob: typeof _memPollJob;
    _memRenderHits: typeof _memRenderHits;
    _memSearch: typeof _memSearch;
  }
}
expose({ _memAsk, _memAutoSet, _memIndex, _memLoadStatus, _memOpenSource, _memPollJob, _memRenderHits, _memSearch });
