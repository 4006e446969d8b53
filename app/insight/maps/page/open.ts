import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { storeFocus, type Focus } from './focus.ts';

function show(focus: Focus): void {
  storeFocus(focus);
  void on.goPanel('geomap');
}

/** Hands the rows of a grid to the map: those that are ticked, else all that its filters left. */
export function _etMapThese(type: string): void {
  const shown = on._etExportState[type];
  if (!shown) return void showToast({ kind: 'info', title: 'Nothing to map yet', msg: 'Let the list finish loading first.' });
  const { idField = 'id', rows } = shown;
  const ticked = on._entitySelection[type];
  const ids = ticked?.size ? [...ticked] : rows.map((row: AnyRecord) => String(row[idField] ?? '')).filter(Boolean);
  if (!ids.length) return void showToast({ kind: 'info', title: 'No rows to map', msg: 'Clear a filter, or pick some rows.' });
  const label = ticked?.size ? `${ids.length} selected` : `${ids.length} from ${pluralLabel(type, on._edtDef(type))}`;
  show({ ids, label, at: Date.now() });
}

function focusOn(id: string): Focus {
  const page = on._entityDetailState;
  const record = page?.id === id ? page.record : undefined;
  const stops = Array.isArray(record?.['stops'])
    ? (record['stops'] as { listingId?: string }[]).flatMap(({ listingId }) => listingId || [])
    : [];
  return { ids: stops.length ? stops : [id], label: (record && displayName(page!.type, record)) || id, at: Date.now() };
}

export function _geoMapThis(_type: string, id: string): void {
  show(focusOn(id));
}

/** Shows a record at its address, in a Mapper of its own window. */
export function _geoMapPop(type: string, id: string, address: string): void {
  storeFocus({ ...focusOn(id), addr: address.trim(), from: 'its page' });
  if (!on._zvPopWindow('/?zvwin=geomap', 'zvPanel_geomap', 'Mapper')) _geoMapThis(type, id);
}
