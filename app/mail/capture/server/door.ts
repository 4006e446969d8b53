import { service, type Service } from '#core/server/feature.ts';

export interface NewCompany {
  name: string;
  /** May be empty. */
  domain: string;
  url: string;
  /** How it was found. */
  via: string;
}

/** What one pass over mail or text finds of the businesses that the user deals with. */
export interface CompanyScan {
  /** Adds a domain, unless it is the user's own or that of a service which carries other people's mail. */
  pushDS(domain: string): void;
  /** Proposes a company that is not on file and was not proposed yet. */
  _pushNew(name: string, domain: string, via: string): void;
  /** Registrable domains, in the order they were found. */
  domains: ReadonlySet<string>;
  suggestions(): NewCompany[];
}
export interface Discovery {
  scan(): Promise<CompanyScan>;
}
export const discovery: Service<Discovery> = service('company discovery');
