import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export type IntakeKind = 'buyer' | 'seller';

/** A few questions on a page of their own, for one person to answer. */
export interface IntakeForm extends BaseRecord {
  kind?: IntakeKind;
  contactId?: string;
  roomToken?: string;
  url?: string;
  publishedAt?: string;
  /** No more answers are taken. */
  closedAt?: string;
  /** The time of the newest answer that was filed, by the service's clock; later ones are asked for. */
  lastPulledAt?: string;
  /** The answers that were filed. */
  seen?: { [answer: string]: 1 };
  /** When it went out, and to which address; `text` for a text. */
  sentAt?: string;
  sentTo?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    intake_form: IntakeForm;
  }
}

/** A heading, or a question with the field that its answer fills. */
type Row = readonly [heading: string] | readonly [question: string, field: string];
const IF_FORMS: Record<IntakeKind, { title: string; submit: string; fields: readonly Row[] }> = {
  buyer: {
    title: 'What are you looking for?',
    submit: 'Send my answers',
    fields: [
      ['## The home'],
      ['Which towns or neighborhoods?', 'areas'],
      ['What kind of home? (house, condo, townhouse…)', 'propertyTypes'],
      ['How many bedrooms, at least?', 'bedsMin'],
      ['How many bathrooms, at least?', 'bathsMin'],
      ['How large, at least? (square feet)', 'sqftMin'],
      ['What must it have?', 'mustHaves'],
      ['What would rule a home out?', 'dealBreakers'],
      ['## Money and time'],
      ['What is the most you want to spend?', 'priceMax'],
      ['How will you pay? (cash, loan, not sure)', 'financingType'],
      ['Are you pre-approved for a loan?', 'preApproved'],
      ['When would you like to move?', 'timeline'],
      ['Why are you moving?', 'motivation'],
      ['Anything else?', 'notes'],
    ],
  },
  seller: {
    title: 'About your home',
    submit: 'Send my answers',
    fields: [
      ['## The home'],
      ['What is its address?', 'address'],
      ['Which town?', 'city'],
      ['What kind of home is it?', 'propertyType'],
      ['How many bedrooms?', 'beds'],
      ['How many bathrooms?', 'baths'],
      ['How large is it? (square feet)', 'sqft'],
      ['When was it built?', 'yearBuilt'],
      ['Monthly HOA dues, if any?', 'hoaFee'],
      ['## The sale'],
      ['What do you hope to get for it?', 'hopedPrice'],
      ['When would you like to sell?', 'timeline'],
      ['What have you improved or repaired?', 'improvements'],
      ['Anything else?', 'notes'],
    ],
  },
};

/** A form as the zone page draws it, and which field each question fills. */
export interface IntakeSpec {
  title: string;
  submit: string;
  fields: string[];
  groups: { label: string; at: number }[];
  keys: { [question: string]: string };
}

export function _ifSpec(kind: unknown): IntakeSpec {
  const { title, submit, fields: rows } = IF_FORMS[kind === 'seller' ? 'seller' : 'buyer'];
  const spec: IntakeSpec = { title, submit, fields: [], groups: [], keys: {} };
  for (const [words, field] of rows) {
    if (field === undefined) spec.groups.push({ label: words.replace(/^##\s*/, ''), at: spec.fields.length });
    else {
      spec.fields.push(words);
      spec.keys[words] = field;
    }
  }
  return spec;
}

export interface AddPerson {
  kind: IntakeKind;
  /** Somebody on file; else `person` is new. */
  contactId?: string;
  person?: Partial<Record<'firstName' | 'lastName' | 'email' | 'phone', string>>;
  /** Makes a form for them to fill in. */
  form?: boolean;
  /** What a buyer looks for. */
  profile?: { [field: string]: unknown };
  /** Whether a seller's home is known, is asked for in the form, or is left out. */
  home?: 'ask' | 'none' | 'known';
  property?: { [field: string]: unknown };
  /** Makes a listing of the home. */
  listing?: boolean;
}
export const addPerson: Route<
  AddPerson,
  { ok: true; contactId: string; contactName: string; email: string; form?: { id: string; url: string }; formError?: string }
> = route('POST', '/api/start/add-person');
/** The mail that brings somebody their form. */
export const intakeEmail: Route<{ id: string }, { ok: true; to: string; subject: string; html: string; text: string }> = route(
  'GET',
  '/api/intake-form/email',
);
export const intakeSent: Route<{ id: string; to: string }, { ok: true }> = route('POST', '/api/intake-form/sent');
