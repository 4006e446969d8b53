import type { Capability } from './type-definition.ts';

export interface Preset {
  type: string;
  label: string;
  labelSingular: string;
  icon: string;
  description: string;
  fields: readonly string[];
  fieldTypes?: { [field: string]: string };
  capabilities?: Capability[];
}

/** Its records stand on the page of the customer that they name. */
const ofCustomer = { fieldTypes: { company: 'ref:company' } } satisfies Partial<Preset>;

/** Record types that many businesses keep, ready to be switched on. */
export const _ET_PRESETS: readonly Preset[] = [
  {
    type: 'list',
    label: 'Lists',
    labelSingular: 'List',
    icon: 'list',
    description: 'People and companies gathered for a mailing, an event or a call round',
    fields: ['name', 'description'],
    capabilities: ['related_records', 'notes'],
  },
  {
    type: 'marketing_event',
    label: 'Events',
    labelSingular: 'Event',
    icon: 'calendar',
    description: 'Fairs, dinners and webinars, with who is invited and who came',
    fields: ['name', 'date', 'time', 'endDate', 'location', 'status', 'description', 'url'],
    capabilities: ['event', 'contacts', 'related_records', 'notes', 'documents'],
  },
  {
    type: 'partner',
    label: 'Partners',
    labelSingular: 'Partner',
    icon: 'link',
    description: 'Companies that sell with you or bring you business',
    fields: ['name', 'website', 'partnerType', 'region', 'phone', 'email', 'notes'],
    capabilities: ['contacts', 'opportunities', 'related_records', 'notes', 'activities', 'documents'],
  },
  {
    type: 'project',
    label: 'Projects',
    labelSingular: 'Project',
    icon: 'task',
    description: 'Work that follows a sale, from its start to the handover',
    fields: ['name', 'company', 'status', 'owner', 'startDate', 'dueDate', 'budget', 'description'],
    ...ofCustomer,
    capabilities: ['contacts', 'related_records', 'activities', 'notes', 'documents'],
  },
  {
    type: 'contract',
    label: 'Contracts',
    labelSingular: 'Contract',
    icon: 'contract',
    description: 'What was signed, what it is worth and when it ends',
    fields: ['name', 'company', 'status', 'amount', 'renewalDate', 'endDate', 'startDate', 'noticeDays', 'owner'],
    ...ofCustomer,
    capabilities: ['contacts', 'opportunities', 'related_records', 'notes', 'documents'],
  },
  {
    type: 'vendor',
    label: 'Vendors',
    labelSingular: 'Vendor',
    icon: 'truck',
    description: 'Those you buy from',
    fields: ['name', 'website', 'category', 'email', 'phone', 'paymentTerms', 'notes'],
    capabilities: ['contacts', 'related_records', 'notes', 'documents'],
  },
  {
    type: 'asset',
    label: 'Equipment',
    labelSingular: 'Equipment',
    icon: 'wrench',
    description: 'Machines and devices at your customers, with their serial numbers and next service',
    fields: ['name', 'company', 'model', 'serialNumber', 'nextServiceDate', 'status', 'location', 'installedDate'],
    ...ofCustomer,
    capabilities: ['contacts', 'related_records', 'activities', 'notes', 'documents'],
  },
  {
    type: 'ticket',
    label: 'Tickets',
    labelSingular: 'Ticket',
    icon: 'ticket',
    description: 'Questions and faults that customers report',
    fields: ['name', 'company', 'status', 'priority', 'owner', 'openedDate', 'description'],
    ...ofCustomer,
    capabilities: ['contacts', 'related_records', 'activities', 'notes'],
  },
  {
    type: 'property',
    label: 'Properties',
    labelSingular: 'Property',
    icon: 'home',
    description: 'Homes and premises for sale or to let',
    fields: ['name', 'address', 'city', 'price', 'status', 'bedrooms', 'area', 'url'],
  },
];
