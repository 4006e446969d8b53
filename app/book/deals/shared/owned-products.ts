import type { Company, OwnedProduct } from '#book/companies/shared/company.ts';

/** What an account owns or owned. Imports write plain names there, or entries without an id: these go by their name. */
export function ownedIn({ ownedProducts }: Company): OwnedProduct[] {
  const listed: (Partial<OwnedProduct> | string | null)[] = Array.isArray(ownedProducts) ? ownedProducts : [];
  return listed.flatMap((entry) => {
    const { name = '', id = name, productId = '', ...rest } = typeof entry === 'string' ? { name: entry } : (entry ?? {});
    return id ? [{ ...rest, id, productId, name }] : [];
  });
}
