import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '../shared/company.ts';

export interface Companies {
  /** The company with this id, or the one that was known by it before. */
  _hierFind(companyId: string): Company | null;
  /** Whether a company is another or stands anywhere below it. */
  isDescendant(maybeChildId: string, ancestorId: string): boolean;
  /** The parent of a company once another was merged into it, such that no company stands above itself. */
  parentAfterMerge(keeper: Company, merged: Company): string | undefined;
}
export const companies: Service<Companies> = service('companies');
