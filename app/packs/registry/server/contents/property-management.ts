import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const PROPERTY_MANAGEMENT: Pack = makePack({
  id: 'property_management',
  label: 'Property management',
  icon: 'building',
  tagline: 'Properties, units, leases and the work that keeps them up',
  description:
    'For whoever looks after buildings that others live or work in. A tenant is an ordinary contact: the lease names the person, the unit and the money.',
  usesBuiltIn: ['company', 'contact'],
  roles: ['Property manager', 'Leasing agent', 'Maintenance coordinator'],
  places: { place: { type: 'property', label: 'property' }, engage: { type: 'unit', label: 'unit', ref: 'property' } },
  clips: [
    {
      key: 'pm-repair',
      label: 'Add to a work order',
      icon: 'wrench',
      types: ['work_order'],
      field: 'description',
      title: 'Which work order?',
    },
    { key: 'pm-lease', label: 'Add to a lease', icon: 'contract', types: ['lease'], field: 'terms', title: 'Which lease?' },
  ],
  start: {
    subtitle: 'A tenant, a unit, or what you want done.',
    find: { title: 'Find a tenant', sub: 'Where they live and what is open' },
    lists: [
      { icon: 'wrench', title: 'Open work orders', sub: 'What is to be repaired', ask: 'open work orders' },
      { icon: 'building', title: 'Units', sub: 'What you let, and to whom', ask: 'units' },
    ],
    samples: ['My day', 'open work orders', 'leases'],
    hints: { tenant: 'contact', tenants: 'contact', building: 'property', buildings: 'property' },
    howto: [],
  },
  types: [
    {
      type: 'property',
      called: ['Properties', 'Property'],
      icon: 'building',
      description: 'A building or site that you manage for its owner',
      isPlace: true,
      hero: ['status', 'unitCount', 'owner'],
      groups: {
        Where: { address: '', city: '', state: '', zip: '' },
        Building: { propertyType: 'pill', status: 'pill', unitCount: 'number', yearBuilt: '', insuranceRenewal: 'date' },
        Owner: { owner: 'ref:contact', ownerCompany: 'ref:company', managementFee: 'percent' },
        About: { description: '', accessNotes: '' },
      },
    },
    {
      type: 'unit',
      called: ['Units', 'Unit'],
      icon: 'door',
      description: 'A flat, office or shop that is let by itself',
      hero: ['status', 'rent', 'availableFrom'],
      groups: {
        Unit: { property: 'ref:property', floor: '', bedrooms: 'number', bathrooms: 'number', area: 'number' },
        Letting: { status: 'pill', rent: 'currency', deposit: 'currency', availableFrom: 'date' },
        About: { description: '' },
      },
    },
    {
      type: 'lease',
      called: ['Leases', 'Lease'],
      icon: 'contract',
      description: 'Who rents what, for how long and for how much',
      hero: ['status', 'rent', 'endDate', 'balance'],
      groups: {
        Parties: { unit: 'ref:unit', tenant: 'ref:contact', status: 'pill' },
        Term: { startDate: 'date', endDate: 'date', noticeDays: 'number', renewalOffered: 'date' },
        Money: { rent: 'currency', deposit: 'currency', balance: 'currency', rentDueDay: 'number' },
        Terms: { terms: '' },
      },
    },
    {
      type: 'work_order',
      called: ['Work orders', 'Work order'],
      icon: 'wrench',
      description: 'A repair or an inspection, from the call to the invoice',
      hero: ['status', 'priority', 'dueDate'],
      groups: {
        Work: { unit: 'ref:unit', property: 'ref:property', category: 'pill', priority: 'pill', status: 'pill' },
        Dates: { reportedDate: 'date', dueDate: 'date', completedDate: 'date' },
        'Who does it': { vendor: 'ref:company', reportedBy: 'ref:contact', cost: 'currency' },
        About: { description: '', entryNotes: '' },
      },
    },
  ],
  prompts: [
    {
      name: 'Lease renewal offer',
      prompt:
        'Write a short, friendly offer to renew the lease of {{contact}}. Name the end date, the present rent and the new one where they are known, and ask for an answer by a day four weeks before the end.',
    },
    {
      name: 'Owner’s monthly report',
      prompt:
        'Write this month’s report for the owner {{company}}: what was let and what stands empty, rent that is outstanding, repairs done with their cost, and decisions that wait for the owner.',
      showOnContact: false,
    },
  ],
  sample: {
    property: [
      {
        name: 'Juniper Court',
        address: '14 Juniper Street',
        city: 'Cedar Bend',
        state: 'OR',
        zip: '97103',
        propertyType: 'Apartments',
        status: 'Managed',
        unitCount: 12,
      },
      {
        name: 'Mill Lane Offices',
        address: '3 Mill Lane',
        city: 'Cedar Bend',
        state: 'OR',
        zip: '97103',
        propertyType: 'Offices',
        status: 'Managed',
        unitCount: 5,
      },
    ],
    unit: [
      { name: 'Juniper Court 2B', property: 'Juniper Court', floor: '2', bedrooms: 2, bathrooms: 1, area: 840, status: 'Let', rent: 1650 },
      {
        name: 'Juniper Court 3A',
        property: 'Juniper Court',
        floor: '3',
        bedrooms: 1,
        bathrooms: 1,
        area: 610,
        status: 'Vacant',
        rent: 1390,
      },
      { name: 'Mill Lane Suite 4', property: 'Mill Lane Offices', floor: '1', area: 1200, status: 'Let', rent: 2900 },
    ],
    lease: [
      {
        name: 'Juniper 2B — Okafor',
        unit: 'Juniper Court 2B',
        status: 'Active',
        rent: 1650,
        deposit: 1650,
        balance: 0,
        rentDueDay: 1,
        noticeDays: 60,
      },
    ],
    work_order: [
      {
        name: 'Kitchen tap drips',
        unit: 'Juniper Court 2B',
        property: 'Juniper Court',
        category: 'Plumbing',
        priority: 'Normal',
        status: 'Open',
        description: 'Drips since Tuesday; the tenant is home after five.',
      },
      {
        name: 'Paint before letting',
        unit: 'Juniper Court 3A',
        property: 'Juniper Court',
        category: 'Painting',
        priority: 'Normal',
        status: 'Scheduled',
      },
    ],
  },
});
