import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { grouped } from '#core/shared/counted.ts';
import type { ShareItem } from '#team/sharing/shared/received.ts';
import { displayName } from '../../shared/record-name.ts';
import { openRecord } from '../custom/state.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { _entityRenderOpts, idOf } from '../grid/state.ts';
import { wordFor } from '../types.ts';
import { isList } from './actions.ts';

/** Shares the ticked records with a colleague. */
export function _etShareSelected(type: string): void {
  const { items } = _getSelectionForType(type);
  const idField = _entityRenderOpts[type]?.idField;
  if (!items.length) return void showToast('Select some rows first');
  // A row holds only what its columns show, so the record itself is what goes.
  const given = items.map((row): ShareItem => {
    const entityId = idOf(row, idField);
    return { entityType: type, entityId, entityLabel: displayName(type, row) || entityId, payload: null };
  });
  const [only] = given;
  if (isList(type)) {
    // Only a shared account brings along what the list holds.
    if (!only || given.length > 1) return void showToast('Share one list at a time');
    return void on.openShareAccountModal(type, only.entityId, only.entityLabel);
  }
  if (given.length > 1) on.openShareModalBulk(given, `${grouped(given.length)} ${wordFor(type, given.length)}`);
  else if (only) on.openShareModal(type, only.entityId, only.entityLabel, only.payload);
}

/** Shares the record of a user-defined type whose page is on screen, with its account. */
export function _ceDvShare(): void {
  const open = openRecord();
  if (!open) showToast('No record selected');
  else void on.openShareAccountModal(open.type, open.id, displayName(open.type, open.record) || open.id);
}
