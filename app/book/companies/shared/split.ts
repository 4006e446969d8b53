import { route, type Route } from '#core/shared/route.ts';

export interface SplitAnswer {
  ok: true;
  /** The account that has the other side's mail now. */
  twinId: string;
  side: 'work' | 'life';
  moved: number;
}
export const splitCompany: Route<{ companyId: string }, SplitAnswer> = route('POST', '/api/company/split');
