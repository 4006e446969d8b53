import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { on } from '#core/page/handlers.ts';
import { meantFor, type Target } from '#core/page/meant-for.ts';
import { replaceText, textsBefore } from '#core/page/replace-text.ts';
import type { TableName } from '#core/shared/records.ts';
import { closesDeal } from '#book/deals/shared/stages.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { fieldKey, plainField } from '#book/records/shared/field-key.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { typedLike } from '#book/records/shared/typed-like.ts';
import type { PageState } from '../page-state.ts';
import { _edtFieldType } from '../fields/field-type.ts';
import { asStored } from '../fields/stored.ts';
import { _edtFieldKeys } from './field-keys.ts';
import { _edtHideCommit } from './hide.ts';

/** The fields that were added to the form, under keys of their own; without a key where only a value was typed. */
function addedFields(changed: ReadonlyMap<string, string>): [key: string, value: string][] {
  const lines = new Set([...changed.keys()].flatMap((name) => /^new(?:Name|Value)(\d+)$/.exec(name)?.[1] ?? []));
  return [...lines].map((at) => [fieldKey(changed.get(`newName${at}`) ?? ''), (changed.get(`newValue${at}`) ?? '').trim()]);
}

/** Why the added fields can't be saved as they stand: one without a name would be lost, and a second one of a name would replace the first. */
function unfitField(form: HTMLElement, { type, record }: PageState): string | undefined {
  const known = new Map([...Object.keys(record), ..._edtFieldKeys(type)].map((key) => [plainField(key), key]));
  for (const [key] of addedFields(changedFields(form))) {
    const same = known.get(plainField(key));
    if (!key) return 'Name the new field';
    if (same) return `${labelOf(same)} is here already`;
  }
  return undefined;
}

function changesIn(form: HTMLElement, { type, record }: PageState): Fields {
  const changed = changedFields(form);
  const known = [...changed].filter(([name]) => !/^new(Name|Value)\d+$/.test(name));
  const typed = known.map(([key, text]): [string, unknown] => [
    key,
    typedLike(record[key], String(asStored(type, key, _edtFieldType(key, record[key], type), text))),
  ]);
  return Object.fromEntries([...addedFields(changed), ...typed]);
}

/** Saves what was changed in the form, and only that: a colleague may have changed another field meanwhile. */
async function save(state: PageState, changes: Fields, textsThen: ReturnType<typeof textsBefore>): Promise<Target> {
  const { id, type } = state;
  if (!Object.keys(changes).length) return { id };
  const target = await meantFor(type, id, changes);
  if ('error' in target) return target;
  const sent = { type: type as TableName, record: { ...changes, id: target.id }, existing: true } as const;
  const answer = await replaceText(target.id === id ? textsThen : undefined, (before) => ask(saveRecord, { ...sent, before }));
  if (!answer.ok) return { error: answer.error || 'Save failed' };
  if (target.id === id) state.record = answer.record;
  return target;
}

/** Saves the open form of a record and shows the record again. */
export async function _edtDetailsSave(section: string = 'entity_details'): Promise<void> {
  const state = on._entityDetailState;
  const form = document.getElementById('edtForm');
  if (!state || !form) return;
  const unfit = unfitField(form, state);
  if (unfit) return on._cardEditSay(section, unfit, true);
  on._cardEditSay(section, 'Saving…');
  const { stage, ...others } = changesIn(form, state);
  const closes = closesDeal(state.type, 'stage', state.record['stage'], stage);
  const saved = await save(state, closes || stage === undefined ? others : { ...others, stage }, textsBefore(form));
  if ('error' in saved) return on._cardEditSay(section, saved.error, true);
  await _edtHideCommit(state.type);
  if (on._entityDetailState?.id !== state.id) return;
  on._entityDetailState.record = state.record;
  on._cardEditShrink(['account', section]);
  if (saved.id !== state.id) return void (await on._openEntityPage(state.type, saved.id));
  await on._entityDetailRefresh();
  if (closes) await on._oppMove(state.id, String(stage));
}
