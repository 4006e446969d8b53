import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, figure } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { ImportItem, ImportLog, ImportSummary, Outcome } from '../../shared/import-log.ts';

const kinds: { readonly [kind: string]: string } = { upload: 'Spreadsheet / CSV', list: 'Shared list', eml: 'Email (.eml)' };

export function kindOf({ kind }: ImportLog): string {
  return (kind && kinds[kind]) || kind || 'Import';
}

const ages: readonly (readonly [under: number, unit: number, letter: string])[] = [
  [3600, 60, 'm'],
  [86_400, 3600, 'h'],
  [604_800, 86_400, 'd'],
];

/** How long ago an import was; the day and the time after a week. */
export function _importLogWhen(at: string): string {
  const time = new Date(at);
  if (Number.isNaN(time.getTime())) return at;
  const seconds = (Date.now() - time.getTime()) / 1000;
  if (seconds < 60) return 'just now';
  const [, unit, letter] = ages.find(([under]) => seconds < under) ?? [];
  if (unit) return `${Math.floor(seconds / unit)}${letter} ago`;
  return `${nearDay(time)}, ${time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })}`;
}

const words: { readonly [Key in Outcome]: string } = { created: 'new', updated: 'updated', duplicate: 'already here', failed: 'failed' };

/** The counts of an import, those that are not zero. */
export function _importChips(summary: Partial<ImportSummary> = {}): Html {
  const shown = (Object.keys(words) as Outcome[]).filter((outcome) => summary[outcome]);
  return html`${shown.map((outcome) => html`<span class="outcome ${outcome}">${figure(summary[outcome]?.toLocaleString())} ${words[outcome]}</span>`)}`;
}

function detailOf({ outcome, matchedName, via, error, domain }: ImportItem): string {
  if (outcome === 'failed') return error ?? '';
  if (outcome === 'duplicate') return matchedName ? `matched ${matchedName} by ${via || 'name'}` : '';
  return domain ?? '';
}

function itemHtml(item: ImportItem, entry: ImportLog): Html {
  const id = item.id || item.matchedId;
  const open =
    id &&
    button({
      label: 'Open',
      small: true,
      kind: 'quiet',
      press: call('_importOpenRecord', item.entityType || entry.entityType || '', id, ''),
    });
  return html`<div class="import-item"><span class="outcome ${item.outcome}">${words[item.outcome]}</span><span class="cut">${item.name || '(no name)'}</span><span class="muted sm cut grow">${detailOf(item)}</span>${open}</div>`;
}

/** What became of each record. */
export function _importItemsHtml(items: readonly ImportItem[], entry: ImportLog): Html {
  const total = entry.summary?.total ?? 0;
  const more = total > items.length && items.length > 0;
  if (!items.length) return html`<p class="muted">This import kept no list of its records.</p>`;
  return html`${items.map((item) => itemHtml(item, entry))}${more && html`<p class="muted sm">The first ${figure(items.length)} of ${figure(total.toLocaleString())}.</p>`}`;
}
