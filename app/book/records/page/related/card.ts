import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, figure, iconButton } from '#core/page/kit.ts';
import { lateTableRows } from '#core/page/late-rows.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { isTableName, linksChanged } from '#core/shared/records.ts';
import { type LinkEntry, pruneLinks, recordLinks } from '../../shared/link-routes.ts';
import { linkRecords } from '../../shared/record-routes.ts';
import { linkableTables, listLabel } from '../types.ts';
import { type ColumnSpec, columnsOf } from './columns.ts';
import { groupLinks } from './groups.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The linked records; absent when they could not be read. */
    relatedLinks?: readonly LinkEntry[];
    /** How many links lead to a record that is gone. */
    relatedDangling?: number;
  }
}

/** A list may hold thousands. */
const drawnAtOnce = 20;

const link = call('_customEntityLinkOpen', element);

function recordRow({ entityType, entityId, name, record }: LinkEntry, columns: readonly ColumnSpec[]): Html {
  const open = html`<button type="button" class="name" onclick="${call('_entityOpenLinked', entityType, entityId)}">${name}</button>`;
  const off = iconButton({ label: `Take ${name} off this list`, icon: 'unlink', small: true, press: call('_rrUnlink', entityId) });
  const cells = columns.map((column) => html`<td class="${column.figures ? 'r num' : ''}">${column.read(record)}</td>`);
  return html`<tr><td>${open}</td>${cells}<td class="off">${off}</td></tr>`;
}

function group(type: string, links: readonly LinkEntry[], recordId: string): Html {
  const columns = columnsOf(
    type,
    recordId,
    links.map(({ record }) => record),
  );
  const choose = iconButton({ label: 'Choose the columns', icon: 'columns', small: true, press: call('_rrColsOpen', type) });
  const heads = columns.map(({ label, figures }) => html`<th class="${figures ? 'r' : ''}">${label}</th>`);
  const title = html`<th><h3>${listLabel(type)}</h3>${figure(links.length)}</th>`;
  return html`<table class="related"><thead><tr>${title}${heads}<td class="off">${choose}</td></tr></thead><tbody>${lateTableRows(links, columns.length + 2, (one) => recordRow(one, columns), drawnAtOnce)}</tbody></table>`;
}

function dangling(id: string, count: number): Html {
  const text = count === 1 ? 'One link leads to a record that is gone.' : `${count} links lead to records that are gone.`;
  return empty({ text, action: button({ label: 'Clean up', small: true, press: call('_rrPruneDangling', id) }) });
}

registerSection({
  type: 'related_records',
  label: 'Related records',
  desc: 'The records that this one is linked to, by their kind',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 4 },
  get tables() {
    return [...linkableTables(), linksChanged];
  },
  async loadEntity({ mode, id }) {
    if (mode === 'room' || !id) return { relatedLinks: [], relatedDangling: 0 };
    const answer = await ask(recordLinks, { id });
    return answer.ok ? { relatedLinks: answer.links, relatedDangling: answer.dangling || 0 } : {};
  },
  count: ({ relatedLinks }) => relatedLinks?.length || undefined,
  headerActions: (context) =>
    context.mode === 'room' || on._isMirror(context) ? '' : iconButton({ label: 'Link a record', icon: 'plus', small: true, press: link }),
  renderEntity({ id, mode, relatedLinks, relatedDangling = 0 }: CardContext) {
    if (mode === 'room') return '';
    if (!relatedLinks) return unread('Related records', 'related_records');
    const groups = [...groupLinks(relatedLinks)].map(([type, links]) => group(type, links, id));
    return html`${groups}${!groups.length && !relatedDangling && empty({ text: 'Linked to nothing yet.', action: button({ label: 'Link a record', small: true, press: link }) })}${relatedDangling > 0 && dangling(id, relatedDangling)}`;
  },
});

/** The record whose page is open, or the one that another page of the app shows. */
function openRecord(): { type: string; id: string } {
  const { type = on._customEntityType, id = '' } = on._entityDetailState ?? {};
  return { type, id: id || String(on._customEntityCurrentRecord?.id ?? '') };
}

/** Takes a record off the open one; both stay. */
export async function _rrUnlink(targetId: string): Promise<void> {
  const { type, id } = openRecord();
  if (!id || !targetId || !isTableName(type)) return;
  const joining = { type, fromId: id, toId: targetId };
  const answer = await ask(linkRecords, { ...joining, action: 'unlink' });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not take it off', msg: answer.error });
  else
    offerUndo({ kind: 'success', title: 'Removed from list' }, async () => {
      const back = await ask(linkRecords, { ...joining, action: 'link' });
      if (!back.ok) on.showToast({ kind: 'error', title: 'Could not put it back', msg: back.error });
      if (openRecord().id === id) await on._entityReloadRecord();
    });
  // The record may have named the other one.
  await on._entityReloadRecord();
}

/** Removes the links of a record whose other end is gone. */
export async function _rrPruneDangling(id: string): Promise<void> {
  const answer = await ask(pruneLinks, { id });
  if (!answer.ok) on.showToast({ kind: 'error', title: answer.error || 'Failed' });
  else
    on.showToast({
      kind: 'success',
      title: 'Cleaned up',
      msg: `${answer.pruned || 0} dangling link${answer.pruned === 1 ? '' : 's'} removed.`,
    });
  await on._entityReloadRecord();
}
