export type BusinessType = 'new' | 'renewal' | 'addon';

/** What a deal is to its account, as people read it. */
export const businessTypes: { readonly [Type in BusinessType]: string } = { new: 'New business', renewal: 'Renewal', addon: 'Add-on' };

/** The words that people, forms and other systems use. */
const words: readonly (readonly [type: BusinessType, words: RegExp])[] = [
  ['renewal', /renew/i],
  ['addon', /add[- ]?on|upsell|upgrade|cross[- ]?sell|expansion|existing/i],
  ['new', /new/i],
];

export function businessTypeOf({ businessType }: { businessType?: unknown }): BusinessType | undefined {
  return words.find(([, told]) => told.test(String(businessType ?? '')))?.[0];
}

/** A deal that says nothing of its kind is what its name says: "Renewal 2028". */
export function isRenewal(deal: { businessType?: unknown; name?: unknown }): boolean {
  return businessTypeOf(deal) === 'renewal' || (!deal.businessType && /\brenewals?\b/i.test(String(deal.name ?? '')));
}

/** In the words that people read, where only the key was given, as an AI does; anything else stays as it is. */
export function spelledBusinessType<Given>(given: Given): Given | string {
  const key = String(given ?? '')
    .toLowerCase()
    .replace(/[^a-z]/g, '');
  return Object.hasOwn(businessTypes, key) ? businessTypes[key as BusinessType] : given;
}
