import { readAmount } from '#book/records/shared/field-format.ts';
import { countInWords } from '#book/records/shared/typed-number.ts';
import type { BuyerNeed } from './home-records.ts';

export type NeedKind = 'money' | 'number' | 'text' | 'line' | 'area' | 'choice' | 'tick';
export type NeedField = Extract<
  keyof BuyerNeed,
  | 'priceMin'
  | 'priceMax'
  | 'bedsMin'
  | 'bathsMin'
  | 'sqftMin'
  | 'areas'
  | 'propertyTypes'
  | 'mustHaves'
  | 'dealBreakers'
  | 'financingType'
  | 'preApproved'
  | 'preApprovalAmount'
  | 'timeline'
  | 'motivation'
  | 'notes'
>;
export interface NeedLine {
  key: NeedField;
  label: string;
  kind: NeedKind;
  placeholder?: string;
  options?: readonly string[];
}

/** What a buyer looks for, in the order in which it is asked. */
export const needFields: readonly NeedLine[] = [
  { key: 'priceMin', label: 'Price from', kind: 'money', placeholder: '450k' },
  { key: 'priceMax', label: 'Price to', kind: 'money', placeholder: '650k' },
  { key: 'bedsMin', label: 'Bedrooms, at least', kind: 'number', placeholder: '3' },
  { key: 'bathsMin', label: 'Bathrooms, at least', kind: 'number', placeholder: '2' },
  { key: 'sqftMin', label: 'Square feet, at least', kind: 'number', placeholder: '1,600' },
  { key: 'propertyTypes', label: 'Kinds of home', kind: 'text', placeholder: 'Single family, townhouse' },
  { key: 'areas', label: 'Areas', kind: 'line', placeholder: 'Towns, neighborhoods or zip codes, with commas between' },
  { key: 'mustHaves', label: 'Must have', kind: 'line', placeholder: 'Garage, fenced yard, no HOA' },
  { key: 'dealBreakers', label: 'Deal-breakers', kind: 'line', placeholder: 'Busy road, stairs' },
  {
    key: 'financingType',
    label: 'Financing',
    kind: 'choice',
    options: ['', 'Conventional', 'FHA', 'VA', 'USDA', 'Jumbo', 'Cash', 'Other'],
  },
  { key: 'preApprovalAmount', label: 'Approved for', kind: 'money' },
  { key: 'preApproved', label: 'Pre-approved by a lender', kind: 'tick' },
  { key: 'timeline', label: 'When', kind: 'text', placeholder: 'Before school starts' },
  { key: 'motivation', label: 'Why they move', kind: 'line' },
  { key: 'notes', label: 'Notes', kind: 'area' },
];

/** A typed figure as it is stored, in digits alone; empty for none and for 0, undefined for what is no one figure. */
export function bareNumber(typed: string): string | undefined {
  const text = typed.trim().replace(/ ?½/, '.5');
  if (!text) return '';
  const amount = readAmount(text) ?? countInWords(text);
  return amount === undefined ? undefined : amount ? String(amount) : '';
}

export const searchStatuses = ['Active', 'Paused', 'Under contract', 'Closed — bought', 'Closed'] as const;
