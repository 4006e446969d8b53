// Texts that an AI writes about an account for its pages, and that their owner can edit.
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export interface WrittenText extends BaseRecord {
  companyId: string;
  text: string;
  /** `edited` when a person wrote it; empty after a clear. */
  source: string;
  at: string;
  by: string;
  /** The last try to have it written, and the version of the rules then. */
  triedAt: string;
  triedVer: number;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    company_overview: WrittenText;
    demo_plan: WrittenText;
  }
}

/** What the panel shows of one. */
export interface WrittenView {
  ok: true;
  companyId: string;
  account: string;
  text: string;
  source: string;
  at: string;
  by: string;
  aiReady: boolean;
}
type OfAccount<More = object> = { companyId: string } & More;

/** `site` is the company's website as it is read, without its scheme. */
export interface OverviewView extends WrittenView {
  site: string;
  /** The AI can search the web. */
  canSearch: boolean;
}
export const companyOverview: Route<OfAccount, OverviewView> = route('GET', '/api/company-overview');
/** An empty text clears it. */
export const saveOverview: Route<OfAccount<{ text: string }>, OverviewView> = route('POST', '/api/company-overview');
export const clearOverview: Route<OfAccount, OverviewView> = route('POST', '/api/company-overview/clear');
/** Has it written again from the company's website. */
export const writeOverview: Route<OfAccount, OverviewView> = route('POST', '/api/company-overview/write');

export const demoPlan: Route<OfAccount, WrittenView> = route('GET', '/api/demo-plan');
export const saveDemoPlan: Route<OfAccount<{ text: string }>, WrittenView> = route('POST', '/api/demo-plan');
/** Has it written again from the calls. */
export const writeDemoPlan: Route<OfAccount, WrittenView> = route('POST', '/api/demo-plan/write');
