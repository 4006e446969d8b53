import { expose, type Handlers, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import { searched } from '#core/shared/searched.ts';
import { askedAbout } from '#frame/navigation/shared/question.ts';
import { _cmdkRank } from '#frame/navigation/shared/rank.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { pluralLabel, singularLabel } from '#book/records/shared/type-label.ts';
import { pastedSite } from '#book/records/shared/website.ts';

type Row = Parameters<Handlers['_cmdkRender']>[0][number];

/** Rows that only hold the letters of the term somewhere: few are kept beside better ones. */
const WEAK_CAP = 5;
const WEAK_CAP_ALONE = 10;
const TYPE_ROWS = 5;
const shortestTypeName = 3;

/** What leads among rows that answer equally well: records, then the app's own pages and actions, then texts, then a command that was typed. */
const later: Record<string, number> = { page: 1, settings: 1, action: 1, view: 1, content: 2, command: 3 };

const holder = document.createElement('template');
function plain(content: Html): string {
  holder.innerHTML = content.text;
  return holder.content.textContent;
}

/** What people call the records of a type beside its own names. */
const spoken: Record<string, string> = { opportunity: 'deals' };

/** What a type's records are called, in small letters. */
function _typeNames(type: string): string[] {
  const definition = on._edtDef(type);
  const names = [pluralLabel(type, definition), singularLabel(type, definition), type.replaceAll('_', ' '), spoken[type] ?? ''];
  return names.map((name) => name.toLowerCase());
}

/** Whether a term is the beginning of what a type's records are called. */
const names = (type: string, term: string): boolean =>
  term.length >= shortestTypeName && _typeNames(type).some((name) => name.startsWith(term));

/** `about` is what a whole question asks after: its firm answers it as well as the name alone. */
function rankOf({ kind, label, sub, isMeant }: Row, term: string, about: readonly string[]): number {
  // The server found a person by more than their row shows. Who types "mail" means the inbox, and not the settings of that name.
  const least = isMeant ? (kind === 'page' ? 4 : 3) : kind === 'contact' ? 2 : 0;
  const rank = Math.max(...[term, ...about].map((one) => _cmdkRank(plain(label), plain(sub), one)), least);
  // People are looked for by their last name as much as by their first.
  if (rank === 3 && (kind === 'contact' || kind === 'lead')) return 4;
  return rank < 2.5 && !(kind in later) && names(kind, term) ? 2.5 : rank;
}

/** Whether a term reads as a short or misspelt form of a text: its letters stand close together from the start of a word, or begin words. */
function isShortFor(term: string, text: string): boolean {
  const letters = [...term.replace(/\s/g, '')];
  const starts = [...text.matchAll(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu)].map(({ index }) => index);
  const isClose = starts.some((first) => {
    const last = letters.reduce((at, letter) => (at < 0 ? at : text.indexOf(letter, at) + 1 || -1), first);
    return text[first] === letters[0] && last >= 0 && last - first <= 2 * letters.length;
  });
  const ends = letters.reduce<number[]>(
    (before, letter) => {
      const next = before.length ? [...before.map((at) => at + 1), ...starts.filter((at) => at > Math.min(...before))] : [];
      return [...new Set(next)].filter((at) => text[at] === letter);
    },
    [-2],
  );
  return isClose || ends.length > 0;
}

/** The best answers lead wherever they come from, weak ones can't crowd them out, and the question to the AI ends the list. */
export function _zvPaletteOrder(rows: Row[], term: string): Row[] {
  const wanted = term.trim().toLowerCase();
  if (!wanted) return rows;
  const about = askedAbout(term);
  const records = rows.filter(({ kind }) => kind !== 'ai');
  const ranked = records.map((row) => ({ row, rank: rankOf(row, wanted, about), place: later[row.kind] ?? 0 }));
  // A record that only holds the letters somewhere was not meant, and Enter would open it.
  const isMeant = ({ row, rank }: (typeof ranked)[number]): boolean =>
    rank !== 1 || row.kind === 'content' || isShortFor(searched(wanted), searched(`${plain(row.label)} ${plain(row.sub)}`));
  const sorted = ranked.filter(isMeant).toSorted((a, b) => b.rank - a.rank || a.place - b.place);
  const strong = sorted.filter(({ rank }) => rank >= 2);
  const weak = sorted.slice(strong.length, strong.length + (strong.length ? WEAK_CAP : WEAK_CAP_ALONE));
  return [...[...strong, ...weak].map(({ row }) => row), ...rows.filter(({ kind }) => kind === 'ai')];
}

/** What is read of a record of any type. */
type Known = { id: string } & { [Field in 'name' | 'title' | 'email' | 'company' | 'updatedAt' | 'createdAt' | 'date']?: unknown };

const changedAt = ({ updatedAt, createdAt, date }: Known): string => String(updatedAt || createdAt || date || '');
const nameOf = (record: Known): string => personName(record) || String(record.name || record.title || record.email || '');

/** Works something out of a list once: the palette holds the same lists while nothing in them changes. */
function once<List extends readonly unknown[], Value>(work: (list: List) => Value): (list: List) => Value {
  const known = new WeakMap<List, Value>();
  return (list) => {
    const found = known.get(list) ?? work(list);
    known.set(list, found);
    return found;
  };
}

/** The records that changed last, more than are listed: some may stand in the list already. */
const newest = once((records: readonly Known[]) => {
  const top: { record: Known; when: string }[] = [];
  for (const record of records) {
    const when = changedAt(record);
    const last = top[4 * TYPE_ROWS - 1];
    if ((last && when <= last.when) || !nameOf(record)) continue;
    const at = top.findIndex((other) => other.when < when);
    top.splice(at < 0 ? top.length : at, 0, { record, when });
    if (last) top.pop();
  }
  return top.map(({ record }) => record);
});
const byType = once((custom: Handlers['_cmdkCache']['custom']) =>
  [...Map.groupBy(custom, ({ type }) => type)].map(([type, some]) => ({ type, records: some.map(({ rec }): Known => rec) })),
);

function rowOf(type: string, record: Known): Row {
  const definition = on._edtDef(type);
  const usual = { opportunity: 'handshake', lead: 'leads' }[type] ?? 'file';
  return {
    kind: type,
    of: record.id,
    icon: _entityIconHtml(definition?.icon || usual, 16),
    label: html`${nameOf(record)}`,
    sub: html`${record.company || singularLabel(type, definition)}`,
    run: () => on._openEntityPage(type, record.id),
  };
}

/** The newest records of the types that a term names, but for those that `have` lists already. */
export function _zvPaletteTypeRows(term: string, have: Row[]): Row[] {
  const wanted = term.trim().toLowerCase();
  if (wanted.length < shortestTypeName) return [];
  const { opps, leads, custom } = on._cmdkCache;
  const lists: { type: string; records: readonly Known[] }[] = [
    { type: 'opportunity', records: opps },
    { type: 'lead', records: leads },
    ...byType(custom),
  ];
  const keyOf = (type: string, name: string): string => `${type}:${name.toLowerCase()}`;
  const known = new Set(have.map(({ kind, label }) => keyOf(kind, plain(label))));
  const rows: Row[] = [];
  for (const { type, records } of lists) {
    if (rows.length >= TYPE_ROWS || !names(type, wanted)) continue;
    for (const record of newest(records)) {
      const key = keyOf(type, nameOf(record));
      if (!known.has(key) && rows.length < TYPE_ROWS) rows.push(rowOf(type, record));
      known.add(key);
    }
  }
  return rows;
}

/** The rows of the palette as they are drawn for what stands in its field. */
export function orderedRows(rows: Row[]): Row[] {
  const term = pastedSite(document.querySelector<HTMLInputElement>('#cmdkInput')?.value.trim() ?? '');
  return term ? _zvPaletteOrder([...rows, ..._zvPaletteTypeRows(term, rows)], term) : rows;
}

interface Own {
  _zvPaletteOrder: typeof _zvPaletteOrder;
  _zvPaletteTypeRows: typeof _zvPaletteTypeRows;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvPaletteOrder, _zvPaletteTypeRows } satisfies Own);
