import { service, type Service } from '#core/server/feature.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { FormKind } from '../shared/website.ts';

/** What a visitor sent by one of the site's forms. */
export interface SiteForm {
  kind: FormKind;
  title: string;
  /** By their labels, in the order in which they stand. */
  fields: ReadonlyMap<string, string>;
  message: string;
  /** The source of the lead that it becomes. */
  source: string;
}
/** A lead as the web form service hands it over. */
export interface WebLead {
  message?: string;
  /** The page that it was sent from, and the address that the visitor came from. */
  p?: string;
  r?: string;
}
export interface FormTarget {
  /** Empty while forms are off. */
  key: string;
  submitUrl: string;
}

export interface SiteForms {
  /** What the form makes of its lead, so that a new one is complete when rules and notices see it. */
  leadFields(webLead: WebLead): Partial<Lead> | undefined;
  /** For a lead that was just filed; false when no form of the site sent it. */
  formLanded(lead: Lead, webLead: WebLead): Promise<boolean>;
}
export const siteForms: Service<SiteForms> = service('forms of the websites');
