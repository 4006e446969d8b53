import { attributes, html, type Html } from '#core/page/html.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { _recKey } from '#book/records/shared/cell-value.ts';
import { isCounted } from '#book/records/shared/columns.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { fieldLabel } from '../core/core-types.ts';
import { _zvFieldLocked, isMadeId } from '../core/system-field.ts';
import { typeOf } from '../fields/field-type.ts';
import { _edtRenderFieldVal, editMarks } from '../fields/field-value.ts';

/** A record as a card draws it. */
export interface Drawn {
  type: string;
  record: Fields;
  /** Those that it may show. */
  keys: readonly string[];
}

export function isFilled({ record }: Pick<Drawn, 'record'>, key: string): boolean {
  return String(record[key] ?? '').trim() !== '';
}

export function linesOf(drawn: Drawn, keys: readonly string[] = drawn.keys): Html[] {
  const { type, record } = drawn;
  return keys
    .filter((key) => isFilled(drawn, key))
    .map((key) => _edtRenderFieldVal(key, record[key], typeOf(key, record[key], type), fieldLabel(type, key)));
}

/** Blank fields by name alone, each to be filled in where it stands. */
function notFilled({ type: recordType }: Drawn, keys: readonly string[]): Html | '' {
  const one = (key: string): Html => {
    const type = typeOf(key, '', recordType);
    if (_zvFieldLocked(key))
      return html`<span${attributes({ 'data-fk': key, 'data-ftype': type, 'data-fraw': '', 'data-flocked': '1' })}>${fieldLabel(recordType, key)}</span>`;
    return html`<span${attributes({ ...editMarks(key, '', type), title: 'Click to fill in' })}><button type="button">${fieldLabel(recordType, key)}</button></span>`;
  };
  return keys.length ? html`<p class="blank-fields"><b>Not filled in</b> ${keys.map(one)}</p>` : '';
}

/** Lines under a heading, or without one; then the blank fields. */
export function plainFields(drawn: Drawn, heading = ''): Html {
  const lines = linesOf(drawn);
  const blank = drawn.keys.filter((key) => !isFilled(drawn, key) && !isCounted(drawn.type, key));
  return html`${lines.length > 0 && html`${heading && html`<h3>${heading}</h3>`}<dl class="facts">${lines}</dl>`}${notFilled(drawn, blank)}`;
}

/** What the app keeps for itself and a person can read, folded until somebody asks. */
export function keptFields(drawn: Drawn): Html | '' {
  const lines = linesOf(
    drawn,
    drawn.keys.filter((key) => !isMadeId(drawn.record[key])),
  );
  return lines.length ? html`<details class="kept-fields"><summary>Kept by the app</summary><dl class="facts">${lines}</dl></details>` : '';
}

/** The groups of a design with the fields that the record fills; those it doesn't place come after them. */
export function placedFields(
  drawn: Drawn,
  { groups, density, groupStyle }: Pick<CardDesign, 'groups' | 'density' | 'groupStyle'>,
  heading?: string,
): Html {
  const names = Object.fromEntries(drawn.keys.map((key) => [key, true]));
  const seen = new Set<string>();
  const written = groups.map(({ label, fields }) => {
    const lines = fields.flatMap(([wanted, span]) => {
      const key = _recKey(names, wanted);
      if (!key || seen.has(key) || !isFilled(drawn, key)) return [];
      seen.add(key);
      return linesOf(drawn, [key]).map((line) => html`<dl class="facts" style="--span:${span}">${line}</dl>`);
    });
    return lines.length > 0 && html`<section>${label && html`<h3>${label}</h3>`}<div>${lines}</div></section>`;
  });
  const rest = { ...drawn, keys: drawn.keys.filter((key) => !seen.has(key)) };
  return html`<div class="placed ${density} ${groupStyle}">${written}</div>${plainFields(rest, heading)}`;
}
