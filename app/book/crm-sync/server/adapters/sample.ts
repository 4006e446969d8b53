import type { SyncFieldType } from '../../shared/plan.ts';
import type { Adapter, SourceField, SourceObject } from './adapter.ts';

function field(name: string, label: string, type: SyncFieldType = 'string', more: Partial<SourceField> = {}): SourceField {
  return { name, label, type, readOnly: false, system: false, ...more };
}
const ofAccount = field('account', 'Account', 'reference', { refTo: 'accounts' });

/** Each row holds its id, then a value for each field. */
const objects: (SourceObject & { rows: unknown[][] })[] = [
  {
    name: 'accounts',
    label: 'Accounts',
    labelSingular: 'Account',
    kind: 'company',
    fields: [
      field('name', 'Name'),
      field('website', 'Website'),
      field('tier', 'Service tier', 'enum', { options: ['Gold', 'Silver'] }),
      field('rev', 'Row version', 'number', { system: true }),
    ],
    rows: [
      ['a1', 'Tern Bay Cannery', 'ternbay.example', 'Gold'],
      ['a2', 'Oslin Cold Storage', 'oslin.example', 'Silver'],
    ],
  },
  {
    name: 'people',
    label: 'People',
    labelSingular: 'Person',
    kind: 'contact',
    fields: [field('firstname', 'First name'), field('lastname', 'Last name'), field('email', 'Email'), ofAccount],
    rows: [
      ['p1', 'Mira', 'Dalgaard', 'mira@ternbay.example', 'a1'],
      ['p2', 'Osei', 'Brandt', 'osei@oslin.example', 'a2'],
    ],
  },
  {
    name: 'deals',
    label: 'Deals',
    labelSingular: 'Deal',
    kind: 'deal',
    fields: [field('name', 'Name'), field('amount', 'Amount', 'currency'), field('stage', 'Stage', 'enum'), ofAccount],
    rows: [['d1', 'Two blast freezers', 84_000, 'Quote sent', 'a1']],
  },
  {
    name: 'sites',
    label: 'Sites',
    labelSingular: 'Site',
    kind: 'custom',
    fields: [field('name', 'Name'), field('area', 'Floor area', 'number'), ofAccount],
    rows: [['s1', 'North quay', 1200, 'a1']],
  },
];

/** A small invented CRM that is only read, to try the wizard on. */
export const sampleAdapter: Adapter = {
  id: 'sample',
  label: 'Sample CRM',
  hint: 'a few invented records',
  connected: () => true,
  describe: async () => ({ objects }),
  async list(_, name) {
    const { fields = [], rows = [] } = objects.find((object) => object.name === name) ?? {};
    const named = (values: unknown[]): object => Object.fromEntries(values.map((value, at) => [fields[at]?.name, value]));
    return { rows: rows.map(([id, ...values]) => ({ id: String(id), updatedAt: '', fields: { ...named(values) } })), next: null };
  },
};
