import { normalizeFieldName } from '../../shared/field-names.ts';
import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, icon } from '#core/page/kit.ts';
import { isProtected, labelOf } from '#book/records/shared/columns.ts';
import { pluralInSentence } from '#book/records/shared/type-label.ts';
import { isTagsName, passedOnFrom } from '../../shared/column-names.ts';
import { betterType, customFields, definitionOf, destinations, halvesOfName, propose } from './destinations.ts';
import { drawFields } from './fields.ts';
import { recordOf, rowProblems, type Mapped } from './problems.ts';
import { find, inFile, KEEP, showLine, taken, upload, type SheetRow } from './state.ts';

const samples = 2;

function cellOf(row: SheetRow, column: string, at: number): unknown {
  return Array.isArray(row) ? row[at] : (row as { readonly [column: string]: unknown })[column];
}

/** A column may have any name, `constructor` too. */
const destinationOf = (column: string): string =>
  Object.hasOwn(upload._headerMapping, column) ? (upload._headerMapping[column] ?? '') : '';

function choiceOf(column: string, fields: readonly string[]): Html {
  const chosen = destinationOf(column);
  const option = (value: string, text: string, label?: string): Html =>
    html`<option${attributes({ value, label, selected: value === chosen })}>${text}</option>`;
  const own = {
    class: lookOf(chosen),
    'data-column': column,
    'aria-label': `Destination of ${column}`,
    onchange: call('updateHeaderMapping', element),
  };
  return html`<select${attributes(own)}>
    ${option('', '(ignore)')}${!isProtected(column) && option(KEEP + column, `(keep as: ${column})`)}<hr />${fields.map((field) => option(field, field, labelOf(field)))}
  </select>`;
}

const lookOf = (destination: string): string => (destination ? '' : 'muted');

const isFigure = (text: string): boolean => /^[\s$€£(+-]*\d[\d\s.,:/()%-]*(?:million|billion|[a-z%])?$/i.test(text);

function rowOf(column: string, at: number, fields: readonly string[]): Html {
  const shown = Array.from({ length: samples }, (_, row) => String(cellOf(upload._uploadAllRows[row] ?? [], column, at) ?? ''));
  return html`<tr>
    <td class="c0"></td>
    <td class="strong" title="${column}">${column}</td>
    ${shown.map((text) => html`<td class="muted" title="${text}"><span class="${isFigure(text) && 'num'}">${text}</span></td>`)}
    <td class="muted" aria-hidden="true">→</td>
    <td class="dest"><span class="row">${choiceOf(column, fields)}${icon('down', 's')}</span></td>
  </tr>`;
}

/** Draws a line for each column of the file, with its first cells and the field that it goes to. */
function drawMapping(): void {
  const card = find('uploadMapCard');
  if (!card) return;
  const fields = destinations(upload._uploadEntity);
  card.hidden = false;
  card.innerHTML = sheet(upload._uploadHeaders.map((column, at) => rowOf(column, at, fields))).text;
}

/** The sheet that the columns stand on, with whatever rows there are. */
export function sheet(rows: readonly Html[]): Html {
  return html`<table>
    <colgroup><col style="width:24px" /><col style="width:22%" /><col /><col /><col style="width:34px" /><col style="width:32%" /></colgroup>
    <thead><tr><td class="c0 rest"></td><th>Source (your file)</th><th>Row 1</th><th>Row 2</th><td class="rest"></td><th>Destination</th></tr></thead>
    <tbody>${rows}</tbody>
  </table>`;
}

/** Proposes a field for each column and draws the map. */
export function renderHeaderMapping(): void {
  const headers = upload._uploadHeaders;
  const rows = upload._uploadAllRows.map((row) => headers.map((column, at) => cellOf(row, column, at)));
  upload._headerMapping = propose(headers, rows, upload._uploadEntity);
  drawMapping();
  validateMapping();
}

/** Takes the choice that was made for one column. */
export function updateHeaderMapping(select: HTMLSelectElement): void {
  const column = select.dataset['column'] ?? '';
  if (select.value) upload._headerMapping[column] = select.value;
  else delete upload._headerMapping[column];
  select.className = lookOf(select.value);
  validateMapping();
}

export function clearMapping(): void {
  upload._headerMapping = {};
  if (upload._uploadHeaders.length) drawMapping();
  validateMapping();
}

const nameBehind = (destination: string): string => (destination.startsWith(KEEP) ? destination.slice(KEEP.length) : destination);

/** The column of last names, where it goes to the name of a record as the first names do: the two are one value. */
function restOfName(): string | undefined {
  const [first = '', last = ''] = halvesOfName(upload._uploadHeaders);
  return last && destinationOf(first) === 'name' && destinationOf(last) === 'name' ? last : undefined;
}

function issuesOf(fields: readonly string[]): string[] {
  const { matchKey } = definitionOf(upload._uploadEntity);
  const repeated = [...new Set(fields.filter((field, at) => fields.indexOf(field) !== at))];
  return [
    ...(fields.includes(matchKey) || (matchKey === 'name' && fields.includes('address'))
      ? []
      : [`⚠ No column mapped to match key "${matchKey}" — records may not deduplicate correctly`]),
    ...(repeated.length ? [`⚠ Multiple source columns mapped to: ${repeated.join(', ')} — only last value wins`] : []),
  ];
}

/** The rows of the other sheets would else be missed only later. */
function sheetWords(): Html | false {
  const { sheet: read = '', otherSheets: others = [] } = inFile;
  const named = new Intl.ListFormat('en').format(others.map((name) => `“${name}”`));
  return (
    others.length > 0 &&
    html`<div>Only the sheet “${read}” is read. Save ${named} as ${others.length > 1 ? 'files of their own' : 'a file of its own'} to bring ${others.length > 1 ? 'them' : 'it'} in.</div>`
  );
}

/** The columns that hold something, and go nowhere. */
function columnsLeftOut(): string[] {
  const { _uploadHeaders: headers, _uploadAllRows: rows } = upload;
  const holdsAny = (column: string, at: number): boolean => rows.some((row) => String(cellOf(row, column, at) ?? '').trim());
  return headers.filter((column, at) => !destinationOf(column) && !isProtected(column) && holdsAny(column, at));
}

/** Keeps under their own names the columns that would be left out. */
export function _uploadKeepRest(): void {
  for (const column of columnsLeftOut()) upload._headerMapping[column] = KEEP + column;
  drawMapping();
  validateMapping();
}

const mostNamed = 8;

/** Whoever moves from another system must not find out later that its notes stayed there. */
function leftOutWords(): Html | false {
  const left = columnsLeftOut();
  const more = left.length - mostNamed;
  const named = new Intl.ListFormat('en').format([...left.slice(0, mostNamed), ...(more > 0 ? [`${more} more`] : [])]);
  return (
    left.length > 0 &&
    html`<div class="muted" title="${left.join('\n')}">Left out: ${named}. ${button({ label: left.length > 1 ? 'Keep them' : 'Keep it', kind: 'quiet', press: call('_uploadKeepRest') })}</div>`
  );
}

/** Names the rows that would come in with something missing or wrong, while it can still be mended in the file. */
function showProblems(): void {
  const place = find('uploadProblems');
  if (!place) return;
  // What fits better has come in already, and now its companies follow.
  const better = upload._uploadFile && upload._uploadFile === taken.file ? undefined : betterType();
  const label = better && pluralInSentence(better);
  const found = better
    ? html`More of these columns are those of ${label}. ${button({ label: `Bring in ${label}`, kind: 'quiet', press: call('setUploadEntity', better) })}`
    : rowProblems(upload._uploadAllRows, mappedColumns(), upload._uploadEntity);
  const [sheets, columns] = [sheetWords(), !better && leftOutWords()];
  place.hidden = !found && !sheets && !columns;
  place.innerHTML = html`${sheets}${found}${columns}`.text;
}

/** Says under the title what the save will do with the map as it is; it never stops the save. */
export function validateMapping(): void {
  const chosen = Object.values(upload._headerMapping).filter(Boolean);
  const rest = restOfName();
  const values = Object.entries(upload._headerMapping).flatMap(([column, to]) => (to && column !== rest ? nameBehind(to) : []));
  const kept = chosen.filter((destination) => destination.startsWith(KEEP)).length;
  const issues = issuesOf(values);
  const line = find('uploadMapStatus');
  drawFields();
  showProblems();
  if (!line) return;
  showLine('uploadMapStatus');
  line.classList.toggle('soon', issues.length > 0);
  line.innerHTML = issues.length
    ? html`${issues.map((issue) => html`<div>${issue}</div>`)}${kept > 0 && html`<div class="muted">+ ${kept} column(s) kept as-is (saved under original name)</div>`}`
        .text
    : html`<div><span class="ok">✓</span> ${chosen.length} column(s) mapped — ${kept ? `(${kept} kept as-is)` : 'ready to save'}</div>`
        .text;
}

/** The field that a column's values are stored under. The type's own fields, those of the user and of other records stay as they are written. */
function storedField(destination: string, type: string): string {
  if (isTagsName(nameBehind(destination))) return 'tags';
  const own = [definitionOf(type).matchKey, ...definitionOf(type).fields, ...customFields(type), ...passedOnFrom(type)];
  return destination.startsWith(KEEP) || own.includes(destination) ? nameBehind(destination) : normalizeFieldName(destination, type);
}

/** The columns that go to a field, as the map has them now. */
export function mappedColumns(): Mapped[] {
  const headers = upload._uploadHeaders;
  const [[first], rest] = [halvesOfName(headers), restOfName()];
  const textOf = (column: string): Mapped['of'] => {
    const at = headers.indexOf(column);
    return (row) => String(cellOf(row, column, at) ?? '');
  };
  return headers.flatMap((column) => {
    const destination = destinationOf(column);
    if (!destination || column === rest) return [];
    const [own, more] = [textOf(column), rest && column === first ? textOf(rest) : undefined];
    return [{ field: storedField(destination, upload._uploadEntity), of: more ? (row) => `${own(row)} ${more(row)}` : own }];
  });
}

/** Turns rows into records by the map; empty rows are left out. */
export function _applyHeaderMapping(
  rows: readonly SheetRow[],
  columns: readonly Mapped[] = mappedColumns(),
): { [field: string]: string }[] {
  return rows.map((row) => recordOf(row, columns)).filter((record) => Object.keys(record).length > 0);
}
