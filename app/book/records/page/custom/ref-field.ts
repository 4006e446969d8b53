import { ask } from '#core/page/ask.ts';
import { call, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { field } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { comparableName } from '../../shared/comparable.ts';
import { _refTypesOf, isRefType, refBeside, type RefHit, refSearch, setRef } from '../../shared/ref-routes.ts';

let asked = { key: '', types: '' };

const listOf = (key: string): string => `cefl_${key}`;

const records = typedSearch(
  180,
  async (q) => ({ key: asked.key, answer: await ask(refSearch, { types: asked.types, q }) }),
  ({ key, answer }) => {
    const list = document.getElementById(listOf(key));
    if (!answer.ok || !list) return;
    list.innerHTML = html`${answer.results.map(({ name, sub }) => html`<option value="${name}">${sub}</option>`)}`.text;
  },
);

/** Offers the records whose name is being typed. */
export function _ceFindRef(key: string, kind: string, typed: string): void {
  asked = { key, types: _refTypesOf(kind).join(',') };
  const text = typed.trim();
  if (text.length < 2) records.cancel();
  else records.search(text);
}

/** A field that names another record: a new record takes it by its name; in a stored one it is chosen and linked at once. */
export function refField(type: string, key: string, kind: string, label: string, record: Partial<AnyRecord>): Html {
  const now = String(record[key] ?? '');
  if (record.id) {
    const press = { type: 'button', class: 'val', 'data-ref': key, onclick: call('_refPick', type, record.id, key, kind, now) };
    return html`<div class="cell"><div class="over">${label}</div><button${attributes(press)}>${now || 'Choose…'}</button></div>`;
  }
  const input = field({
    label,
    value: now,
    over: true,
    input: call('_ceFindRef', key, kind, value),
    more: { id: `cef_${key}`, list: listOf(key) },
  });
  return html`${input}<datalist id="${listOf(key)}"></datalist>`;
}

/** The one record of this name; of several, the one that belongs to whom the record names as well: the customer's deal, say. */
function meant(name: string, hits: readonly RefHit[], alsoNamed: readonly string[]): readonly RefHit[] {
  const found = hits.filter((one) => comparableName(one.name) === comparableName(name));
  const theirs = found.filter(({ sub }) => sub && alsoNamed.includes(comparableName(sub)));
  return theirs.length === 1 ? theirs : found;
}

/**
 * Points the fields of a new record at the records that they name; a name that none or several have stays a text, and the
 * answer says so of each. Who types fast saves before anything was offered, so each name is looked up now.
 */
export async function pointRefs(entityType: Table, record: AnyRecord, kinds: { [field: string]: string } = {}): Promise<string[]> {
  const unlinked: string[] = [];
  const pointing = Object.entries(kinds).filter(([, one]) => isRefType(one));
  const named = pointing.map(([key]) => comparableName(record[key])).filter(Boolean);
  for (const [key, kind] of pointing) {
    const name = String(record[key] ?? '').trim();
    if (!name || refBeside(entityType, record, key)) continue;
    const found = await ask(refSearch, { types: _refTypesOf(kind).join(','), q: name });
    const [hit, ...others] = found.ok ? meant(name, found.results, named) : [];
    const set = hit && !others.length && (await ask(setRef, { entityType, entityId: record.id, key, refType: hit.type, refId: hit.id }));
    if (set && set.ok) continue;
    const refused = !found.ok ? found.error : set ? set.error : '';
    unlinked.push(`“${name}” is not linked: ${refused || (hit ? 'several records have this name.' : 'no record has this name.')}`);
  }
  return unlinked;
}
