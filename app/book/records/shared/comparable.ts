import { unaccented } from '#core/shared/searched.ts';

/** A text as it is compared with another: in lower case, its words one blank apart. */
export function comparable(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .trim();
}

/** A name as it is compared with another: "Societe  Generale" is "Société Générale". */
export function comparableName(name: unknown): string {
  return comparable(unaccented(String(name ?? '')));
}
