import { unaccented } from '#core/shared/searched.ts';
import { isClosing, OPP_STAGES } from '#book/deals/shared/stages.ts';

/** Empty where the value is not carried. */
export type SyncFieldType =
  | ''
  | 'string'
  | 'text'
  | 'number'
  | 'currency'
  | 'percent'
  | 'date'
  | 'boolean'
  | 'enum'
  | 'multienum'
  | 'reference';
export type ObjectKind = 'company' | 'contact' | 'lead' | 'deal' | 'custom';

export interface PlanField {
  /** The field's name in the other system. */
  source: string;
  label: string;
  type: SyncFieldType;
  action: 'map' | 'create' | 'link' | 'skip';
  /** The app's key for it. */
  target?: string;
  /** The target is a field that the app has already. */
  exists?: boolean;
  reason?: string;
  note?: string;
  dataType?: string;
  input?: string;
  options?: string[];
  refTo?: string;
  readOnly: boolean;
}
export interface PlanObject {
  name: string;
  label: string;
  labelSingular: string;
  /** The app's record type that it lands in. */
  ztype: string;
  isNewType: boolean;
  /** The keys that this type has already. */
  taken: string[];
  fields: PlanField[];
}
/** A dry run: what would come over from one system, field by field. */
export interface Plan {
  id: string;
  system: string;
  objects: PlanObject[];
}
/** By the object's name, a dot and the source field's name. */
export type PlanEdits = Record<string, { action?: string | undefined; target?: string | undefined; label?: string | undefined }>;

export const systemFieldReason = 'a system field';
export const skippedByUser = 'skipped by you';

export function isSystemField({ action, reason = '' }: PlanField): boolean {
  return action === 'skip' && reason.includes('system field');
}

/** The form in which names and labels compare: letters and digits of every script, without case and accents. */
export function normalForm(text: unknown): string {
  return unaccented(String(text ?? '')).replace(/[^\p{L}\p{M}\p{N}]/gu, '');
}

const stageTests: readonly [RegExp, string][] = [
  [/closedwon|^w[oi]n$/, 'Closed Won'],
  [/closedlost|^los[ts]$/, 'Closed Lost'],
  [/appointmentscheduled|prospect|^(?:new|open)$/, 'Prospecting'],
  [/(?<!dis|un|not)qualif/, 'Qualified'],
  [/presentation|proposal|quote/, 'Proposal'],
  [/negotiat|contractsent|decisionmaker/, 'Negotiation'],
  [/commit/, 'Customer Commit'],
];

/** The app's stage for that of another system; a label that it can't place stays as it is. */
export function stageOf(label: unknown): string {
  const form = normalForm(label);
  const known = stageTests.find(([test]) => test.test(form))?.[1] ?? OPP_STAGES.find((stage) => normalForm(stage) === form);
  return form && (known ?? String(label).trim());
}

/** The app tells by a stage's name how a deal ended: one that ends deals in other words, such as "Signed", goes by ours. */
export function stageLabel(label: string, ended: 'won' | 'lost' | false): string {
  return !ended || isClosing(stageOf(label)) ? label : ended === 'won' ? 'Closed Won' : 'Closed Lost';
}

const ownTypes: readonly [foreign: RegExp, dataType: string, input: string][] = [
  [/^(?:number|int|integer|double)$/, 'number', 'number'],
  [/^(?:currency|money)$/, 'currency', 'currency'],
  [/^percent$/, 'percent', 'percent'],
  [/^date(?:time)?$/, 'date', 'date'],
  [/^(?:enum|picklist|select|boolean)$/, 'enum', 'select'],
  [/^multi(?:enum|picklist)$/, 'checklist', 'checklist'],
  [/^reference$/, 'links', 'links'],
  [/^text(?:area)?$/, 'string', 'textarea'],
];

export function zoviraType(type: string): { dataType: string; input: string } {
  const [, dataType = 'string', input = 'text'] = ownTypes.find(([foreign]) => foreign.test(type.trim().toLowerCase())) ?? [];
  return { dataType, input };
}

/** What records carry by themselves, and older names that the store reads as other fields. */
const reserved = new Set(
  `id type name title links extra source status space tags notes owner people products photo constructor createdat createdby updatedat
  createdbyinstallid updatedbyinstallid syncedfrominstall companyid contactid partnerid parentid leadid companyname url website domain phone
  street address city state zip country industry revenue employees description location linkedinprofile stagehistory closedat accounttype`.split(
    /\s+/,
  ),
);

const capital = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();

/** A key for a new field that none in `taken` has: `Annual Revenue` is `annualRevenue`. */
export function fieldKey(label: string, taken: Iterable<string>, system: string): string {
  const [first = 'field', ...rest] = label.replace(/__c$/i, '').match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const plain = (first.toLowerCase() + rest.map(capital).join('')).replace(/^(?=\d)/, 'f');
  const used = new Set([...reserved, ...[...taken].map((key) => key.toLowerCase())]);
  const isTaken = (key: string): boolean => used.has(key.toLowerCase());
  if (!isTaken(plain)) return plain;
  const named = plain + capital(system.replace(/[^a-z]/gi, ''));
  let key = named;
  for (let count = 2; isTaken(key); count += 1) key = `${named}${count}`;
  return key;
}

/** The keys that a new field of this object may not have. */
export function keysInUse({ taken, fields }: PlanObject, but?: PlanField): string[] {
  return [...taken, ...fields.flatMap((field) => (field !== but && field.target) || [])];
}

/** Puts the user's choices into a plan, in place. */
export function edit(plan: Plan, edits: PlanEdits): Plan {
  for (const [key, { action, label = '', target = '' }] of Object.entries(edits)) {
    const [, objectName, source] = /^(.*?)\.(.*)$/.exec(key) ?? [];
    const object = plan.objects.find(({ name }) => name === objectName);
    const field = object?.fields.find((one) => one.source === source);
    if (!object || !field || isSystemField(field)) continue;
    const wanted = target.trim();
    if (action === 'skip') Object.assign(field, { action, reason: skippedByUser });
    else if (action === 'map' && (wanted || field.exists)) Object.assign(field, { action, target: wanted || field.target });
    else if (action === 'create' && field.action === 'skip') {
      if (field.refTo) field.action = 'link';
      else if (field.exists) field.action = 'map';
      else
        Object.assign(field, zoviraType(field.type), {
          action,
          target: field.target ?? fieldKey(field.label || field.source, keysInUse(object), plan.system),
        });
    }
    if (field.action !== 'create') continue;
    const named = label.trim();
    // A field is shown by its key, so that follows the name which the user gives it.
    const newKey = wanted.replace(/(?=[A-Z])/g, ' ') || (named !== field.label && named);
    field.label = named || field.label;
    if (newKey) field.target = fieldKey(newKey, keysInUse(object, field), plan.system);
  }
  return plan;
}
