import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { type Choice, select } from '#core/page/kit.ts';
import { fields } from '../../shared/type-definition.ts';
import { pluralInSentence } from '../../shared/type-label.ts';
import type { Target } from './related-cards.ts';

type Kinds = { [field: string]: string };

const kinds: readonly Choice[] = [
  { value: '', label: 'Automatic' },
  { value: 'text', label: 'Text' },
  { value: 'date', label: 'Date' },
  { value: 'currency', label: 'Money' },
  { value: 'number', label: 'Number' },
  { value: 'percent', label: 'Percentage' },
  { value: 'pill', label: 'Label' },
  { value: 'url', label: 'Web address' },
  { value: 'email', label: 'Email address' },
  { value: 'phone', label: 'Phone number' },
];

/** The fields that a text names, parted by commas or lines. */
export function fieldsIn(text: string): string[] {
  return fields(text.split(/[,\n]/));
}

function kindOf(field: string, chosen: string, targets: readonly Target[]): Html {
  const known = [
    ...kinds,
    ...['company', ...targets.map(([type]) => type)].map((type) => ({
      value: `ref:${type}`,
      label: `One of the ${pluralInSentence(type, on._edtDef(type))}`,
    })),
  ];
  const choices = known.some(({ value }) => value === chosen) ? known : [...known, chosen];
  return select({ label: field, value: chosen, choices, over: true, more: { 'data-field': field } });
}

/** Asks of each field but the name what it holds; what was chosen for a field stays while the list is typed. */
export function drawKinds(place: HTMLElement, fields: readonly string[], stored: Kinds, targets: readonly Target[]): void {
  const chosen = { ...stored, ...readKinds(place) };
  const rows = fields.filter((field) => field.toLowerCase() !== 'name');
  place.innerHTML = html`${rows.map((field) => kindOf(field, chosen[field] ?? '', targets))}`.text;
}

export function readKinds(place: HTMLElement): Kinds {
  return Object.fromEntries(
    [...place.querySelectorAll<HTMLSelectElement>('[data-field]')].map((select) => [select.dataset['field'] ?? '', select.value]),
  );
}
