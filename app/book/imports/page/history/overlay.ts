import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, icon, openDialog, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { importLogs, type ImportItem, type ImportLog } from '../../shared/import-log.ts';
import { _importChips, _importItemsHtml, _importLogWhen, kindOf } from './entry.ts';
import './history.css';

export let _importLogCache: { [id: string]: ImportLog } = {};

const nothing =
  'No imports recorded yet. Spreadsheet/CSV uploads and shared-list imports will be logged here, with a per-record breakdown of what was created, updated, skipped as a duplicate, or failed.';

/** Another system's import is called by its name, and its source is that name as programs write it. */
function saysSource({ label, source = '' }: ImportLog): boolean {
  const [title, from] = [label || source, source].map((words) => words.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')) as [string, string];
  return title.includes(from);
}

function entryHtml(entry: ImportLog): Html {
  const { id, at, label, source, summary } = entry;
  const kind = kindOf(entry);
  const chips = _importChips(summary);
  const details = [kind, _importLogWhen(at), ...(source && !saysSource(entry) ? [source] : [])].join(' · ');
  const head = {
    type: 'button',
    class: 'li can-press',
    'aria-expanded': 'false',
    'aria-controls': `importDetail-${id}`,
    onclick: call('_importLogToggle', id),
  };
  return html`<div class="import-entry" id="importLog-${id}">
    <button${attributes(head)}>
      <span class="two"><span class="cut">${label || source || kind}</span><span class="cut">${details}</span></span>
      ${chips.text ? chips : html`<span class="muted sm">${counted(summary?.total ?? 0, 'record')}</span>`}${icon('down', 's')}
    </button>
    <div class="import-detail" id="importDetail-${id}" hidden></div>
  </div>`;
}

/** Opens the history of imports, with one of them unfolded when it is named. */
export async function _importLogShow(id?: string): Promise<void> {
  const answer = await ask(importLogs, { limit: 60 });
  const logs = 'logs' in answer ? answer.logs : [];
  const none = answer.ok
    ? html`<p>${nothing}</p>`
    : empty({ text: answer.error, action: tryAgain(call('_importLogShow', id)), alert: true });
  _importLogCache = Object.fromEntries(logs.map((entry) => [entry.id, entry]));
  const list = html`<p class="muted">Most recent first. Click any import to see exactly what happened to each record.</p><div class="import-log">${logs.map(entryHtml)}</div>`;
  document.querySelector<HTMLDialogElement>('#importLogModal')?.close();
  openDialog({
    id: 'importLogModal',
    title: 'Import history',
    width: 680,
    body: logs.length ? list : none,
  });
  if (id) _importLogToggle(id);
}

export function _importLogToggle(id: string): void {
  const [detail, entry] = [document.getElementById(`importDetail-${id}`), _importLogCache[id]];
  if (!detail || !entry) return;
  detail.hidden = !detail.hidden;
  detail.previousElementSibling?.setAttribute('aria-expanded', String(!detail.hidden));
  if (detail.dataset['drawn']) return;
  const copy = button({ label: 'Copy', icon: 'copy', small: true, kind: 'quiet', press: call('_importLogCopy', id) });
  detail.innerHTML = html`${_importItemsHtml(entry.items ?? [], entry)}${copy}`.text;
  detail.dataset['drawn'] = 'yes';
}

const tags = { created: 'CREATED', updated: 'UPDATED', duplicate: 'SKIPPED', failed: 'FAILED ' } as const;

function lineOf({ outcome, name = '', matchedName, via, error }: ImportItem): string {
  const matched = outcome === 'duplicate' && matchedName ? `  (matched ${matchedName} by ${via || 'name'})` : '';
  return `${tags[outcome] ?? tags.failed} ${name}${matched}${outcome === 'failed' && error ? `  (${error})` : ''}`;
}

/** Puts an import on the clipboard as plain text, a line for each record. */
export async function _importLogCopy(id: string): Promise<void> {
  const entry = _importLogCache[id];
  if (!entry) return;
  const { created = 0, updated = 0, duplicate = 0, failed = 0, total = 0 } = entry.summary ?? {};
  const title = `Import: ${entry.label || entry.source || entry.kind || 'import'}  (${_importLogWhen(entry.at)})`;
  const counts = `${created} created, ${updated} updated, ${duplicate} duplicate, ${failed} failed, of ${total}`;
  const isCopied = await copyText([title, counts, ...(entry.items ?? []).map(lineOf)].join('\n'));
  showToast(isCopied ? { kind: 'success', title: 'Import log copied' } : { kind: 'error', title: 'Copy failed' });
}
