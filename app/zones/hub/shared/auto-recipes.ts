// The ready-made automations that start from a zone.

/** An install has zones when one of these holds a row. */
export const TABLES = ['prospect_room', 'work_zone'] as const;

type Filled = { readonly [blank: string]: unknown };
interface Blank {
  k: string;
  label: string;
  kind: 'person' | 'number';
  def: string | number;
  optional?: boolean;
}
interface Trigger {
  type: string;
  zoneKind: string;
  minutes?: number;
  days?: number;
}
export interface ZoneRecipe {
  id: string;
  group: 'zones';
  gate: 'zones';
  title: string;
  then: string;
  blanks: Blank[];
  ask: boolean;
  /** How a rule that the user has already is known as this one. */
  match: { type: string; zoneKind: string };
  build(blanks: Filled): {
    trigger: Trigger;
    conditions: { match: 'all'; rules: never[] };
    actions: { type: 'task'; subject: string; assignee: string }[];
    entityTypes: string[];
    companyDomainOnly: boolean;
    approve: boolean;
  };
}

const WHO: Blank = { k: 'assignee', label: 'Who gets the task', kind: 'person', def: '', optional: true };

interface Plan {
  id: string;
  title: string;
  on: string;
  zoneKind?: string;
  /** What the task is for, and its subject. */
  purpose: string;
  subject: string;
  number?: { k: 'minutes' | 'days'; label: string; def: number; most: number };
}

function numberIn(blanks: Filled, { k, def, most }: NonNullable<Plan['number']>): number {
  const typed = parseInt(String(blanks[k]), 10);
  return Number.isNaN(typed) ? def : Math.min(most, Math.max(1, typed));
}

function recipe({ id, title, on: type, zoneKind = 'customer', purpose, subject, number }: Plan): ZoneRecipe {
  return {
    id,
    group: 'zones',
    gate: 'zones',
    title,
    // eslint-disable-next-line unicorn/no-thenable -- a sentence, which no await takes for a promise
    then: `Makes a task to ${purpose}.`,
    blanks: number ? [{ k: number.k, label: number.label, kind: 'number', def: number.def }, WHO] : [WHO],
    ask: false,
    match: { type, zoneKind },
    build: (blanks) => ({
      trigger: { type, zoneKind, ...(number && { [number.k]: numberIn(blanks, number) }) },
      conditions: { match: 'all', rules: [] },
      actions: [{ type: 'task', subject, assignee: String(blanks[WHO.k] ?? '').trim() }],
      entityTypes: ['company'],
      companyDomainOnly: false,
      approve: false,
    }),
  };
}

const plans: Plan[] = [
  {
    id: 'zone_first_open',
    title: 'A customer opens their zone for the first time',
    on: 'zone.view',
    purpose: 'follow up while it is fresh',
    subject: 'Follow up: {name} opened their zone',
  },
  {
    id: 'zone_long_read',
    title: 'Somebody spends real time in their zone',
    on: 'zone.dwell',
    purpose: 'call them',
    subject: 'Call {name}: they are reading their zone',
    number: { k: 'minutes', label: 'Minutes in the zone', def: 5, most: 120 },
  },
  {
    id: 'zone_question',
    title: 'A customer asks a question in their zone',
    on: 'zone.question',
    purpose: 'answer it',
    subject: 'Answer the zone question from {name}',
  },
  {
    id: 'zone_quote',
    title: 'A customer asks for a quote in their zone',
    on: 'zone.quote',
    purpose: 'price it',
    subject: 'Send {name} their quote',
  },
  {
    id: 'zone_form',
    title: 'A customer sends a form from their zone',
    on: 'zone.form',
    purpose: 'read it',
    subject: 'Read the form from {name}',
  },
  {
    id: 'zone_expiring',
    title: 'A zone is about to expire',
    on: 'zone.expiring',
    purpose: 'extend it or let it go',
    subject: 'The zone for {name} expires soon',
    number: { k: 'days', label: 'Days before', def: 7, most: 60 },
  },
];
export const RECIPES: ZoneRecipe[] = plans.map(recipe);

export function hasZones(rowsIn: (table: (typeof TABLES)[number]) => number): boolean {
  return TABLES.some((table) => rowsIn(table) > 0);
}
