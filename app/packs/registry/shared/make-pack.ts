import { _cardLayoutClean } from '#book/records/shared/card-design.ts';
import type { Pack, PackType, SampleRow } from './pack.ts';

/** What a field holds: empty for text, else a kind such as `date` or `currency`, or `ref:` and a type. */
type Kinds = { [field: string]: string };

export interface TypeSketch extends Omit<PackType, 'label' | 'labelSingular' | 'fields' | 'fieldTypes' | 'relatedCards' | 'cardLayout'> {
  /** In the plural and in the singular. */
  called: [label: string, labelSingular: string];
  /** The fields under the headings of the record's card. */
  groups: { [heading: string]: Kinds };
  /** The fields of the headline row. */
  hero?: string[];
}
export interface PackSketch extends Omit<Pack, 'types' | 'sampleLinks'> {
  types: TypeSketch[];
  sample?: { [type: string]: SampleRow[] };
}

const wide = /description|notes?$|summary|scope|terms|about|reason|comments|deliverables/i;

/**
 * Writes a pack out in full. Where a field of one type names a record of another, that other's page lists the first, and
 * the records of the example are linked.
 */
export function makePack(sketch: PackSketch): Pack {
  const kindsOf = ({ groups }: TypeSketch): [string, string][] => Object.values(groups).flatMap((group) => Object.entries(group));
  const refs = sketch.types.flatMap((from) =>
    kindsOf(from).flatMap(([field, kind]) => (kind.startsWith('ref:') ? [{ from, field, target: kind.slice('ref:'.length) }] : [])),
  );
  const own = new Set(sketch.types.map(({ type }) => type));
  const types = sketch.types.map(({ called: [label, labelSingular], groups, hero = [], ...type }): PackType => {
    const kinds = kindsOf({ called: [label, labelSingular], groups, ...type });
    const pointing = new Map(refs.filter(({ target }) => target === type.type).map(({ from }) => [from.type, from.called[0]]));
    const layout = {
      hero,
      groups: Object.entries(groups).map(([heading, group]) => ({
        label: heading,
        fields: Object.keys(group).map((field) => [field, wide.test(field) ? 12 : 4]),
      })),
    };
    return {
      capabilities: ['related_records', 'notes', 'activities', 'documents', 'contacts'],
      ...type,
      label,
      labelSingular,
      fields: ['name', ...kinds.map(([field]) => field)],
      fieldTypes: Object.fromEntries(kinds.filter(([, kind]) => kind)),
      relatedCards: [...pointing].map(([targetType, called]) => ({ label: called, targetType })),
      cardLayout: _cardLayoutClean(layout)!,
    };
  });
  const sampleLinks = refs
    .filter(({ target }) => own.has(target) || Object.hasOwn(sketch.sample ?? {}, target))
    .map(({ from, field, target }): [string, string] => [from.type, field === target ? field : `${field}:${target}`]);
  return { ...sketch, types, ...(sketch.sample && { sampleLinks }) };
}
