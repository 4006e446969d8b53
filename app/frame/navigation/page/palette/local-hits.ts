import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import type { CompanyRow } from '#book/companies/shared/company-list.ts';
import { withoutLegalForm } from '#book/companies/shared/company-name.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { companyMark } from '../company-mark.ts';
import { _cmdkFuzzy } from '../../shared/rank.ts';
import { _navItems } from '../items.ts';
import { finders } from './cache.ts';
import { marked, recordRow, type Row } from './row.ts';

/** The icon of a record type: that of its definition, else the one it has in the menus. */
function iconOf(type: string): string {
  return on._edtDef(type)?.icon ?? _navItems.find(({ id }) => id === `custom:${type}`)?.icon ?? 'file';
}

/** A firm may be on file without the "Inc." of its whole name. */
function firmsCalled(term: string): CompanyRow[] {
  const { companies } = finders;
  const firm = withoutLegalForm(term, 1);
  const others = firm === term || companies.best(term, 1, 2).length ? [] : companies.best(firm, 6, 2);
  return others.length ? others : companies.best(term, 6);
}

/** Rows from memory: companies, deals, leads, then the user's own record types. */
export function _cmdkLocalHits(term: string): Row[] {
  const { opps, leads, custom } = finders;
  // Of an address that does not show, only a piece as it stands counts.
  const holding = new Set(leads.best(term, 4, 2));
  const isFound = (lead: Lead): boolean => holding.has(lead) || _cmdkFuzzy(`${displayName('lead', lead)} ${lead.company ?? ''}`, term);
  return [
    ...firmsCalled(term).map(({ id, name, domain, url }) =>
      recordRow('company', id, companyMark(id, name || 'Company', 20), marked(name || 'Company', term), domain || url || 'Company'),
    ),
    ...opps
      .best(term, 4)
      .map(({ id, name, company, partnerName }) =>
        recordRow('opportunity', id, 'handshake', marked(name || 'Opportunity', term), company || partnerName || 'Deal'),
      ),
    ...leads
      .best(term, 4)
      .filter(isFound)
      .map((lead) => recordRow('lead', lead.id, 'leads', marked(displayName('lead', lead) || 'Lead', term), lead.company || 'Lead')),
    ...custom
      .best(term, 4)
      .map(({ type, rec }) =>
        recordRow(
          type,
          rec.id,
          html`${_entityIconHtml(iconOf(type), 16)}`,
          marked(rec.name || 'Record', term),
          singularLabel(type, on._edtDef(type)),
        ),
      ),
  ];
}
