// What readers send of many accounts at once, or of one at length, becomes the forms that are filed one by one.
import type { App } from '#core/server/app.ts';
import { heirs, type Heirs } from '#book/records/server/door.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { pastedText } from '#zones/hub/shared/work-forms.ts';
import { STATES } from '#zones/hub/shared/work.ts';
import { cidsOf } from '../../shared/targets/targets.ts';
import type { ReaderForm } from '../door.ts';

type Fields = ReaderForm['fields'];

/** The accounts of `wz_bulk`, whose ids are spread over numbered fields. */
export function idsOf(fields: Fields): string[] {
  const parts = Object.entries(fields).flatMap(([name, value]) => {
    const at = /^ids(\d{1,2})$/.exec(name)?.[1];
    return at === undefined ? [] : { at: Number(at), value };
  });
  return cidsOf(parts.sort((a, b) => a.at - b.at).flatMap(({ value }) => value.split(/[,\s]+/)));
}

export function pasteOf(form: ReaderForm): ReaderForm | undefined {
  const { accountId: id = '', kind = '', key } = form.fields;
  const [accountId, text, channel] = [cut(id, 48), pastedText({ ...form.fields }).trim(), kind.toLowerCase()];
  if (!accountId || !text) return undefined;
  const fields = { accountId, text, key: key ? cut(key, 40) : cut(form.at, 30) };
  return ['call', 'meeting', 'email'].includes(channel)
    ? { ...form, title: 'wz_log', fields: { ...fields, channel, who: '' } }
    : { ...form, title: 'wz_note', fields };
}

/** All move at once, for each write of a page's record takes a while. The page may name accounts that were merged since it went up. */
function bulkOf(form: ReaderForm, heirOf: Heirs): ReaderForm[] {
  const { state: given = '', text = '', key = '' } = form.fields;
  const [state, note, ownKey] = [given.trim().toLowerCase(), cut(text.trim(), 300), key ? cut(key, 40) : cut(form.at, 30)];
  const cids = [...new Set(idsOf(form.fields).map(heirOf))];
  const moved = (STATES as string[]).includes(state) ? [{ ...form, title: 'wz_targets', fields: { ids: cids.join(), state } }] : [];
  const noted = cids.map((accountId): ReaderForm => {
    const fields = { accountId, text: note, key: cut(`${ownKey}:${accountId}`, 64) };
    return { ...form, title: 'wz_note', fields };
  });
  return [...moved, ...(note ? noted : [])];
}

/** Nothing for a form that stands for itself. */
export function expand(form: ReaderForm, { use }: Pick<App, 'use'>): ReaderForm[] | undefined {
  if (form.title === 'wz_paste') return [pasteOf(form) ?? []].flat();
  return form.title === 'wz_bulk' ? bulkOf(form, use(heirs)) : undefined;
}
