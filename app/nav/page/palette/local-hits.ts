import { html, type Html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import { logoTile } from '#core/page/kit/portrait.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#companies/shared/logo.ts';
import { neighbours } from '../neighbours.ts';
import { finders } from './cache.ts';
import { makeRow, marked, type Row } from './row.ts';

/** Addresses that gave no picture: the letters stand there at once the next time. */
export const withoutPicture: Set<string> = new Set();

function logoOf(id: string, name: string): Html {
  const picture = request(companyLogo, { id }).path;
  return logoTile({ name, size: 20, picture: withoutPicture.has(picture) ? undefined : picture });
}

const open = (type: string, id: string) => (): unknown => neighbours._openEntityPage?.(type, id);

/** Rows from memory: companies, deals, leads, then the user's own record types. */
export function _cmdkLocalHits(term: string): Row[] {
  const { companies, opps, leads, custom } = finders;
  return [
    ...companies
      .best(term, 6)
      .map(({ id, name, domain, url }) =>
        makeRow('company', logoOf(id, name || 'Company'), marked(name || 'Company', term), domain || url || 'Company', open('company', id)),
      ),
    ...opps
      .best(term, 4)
      .map(({ id, name, company }) =>
        makeRow('opportunity', 'handshake', marked(name || 'Opportunity', term), company || 'Deal', open('opportunity', id)),
      ),
    ...leads
      .best(term, 4)
      .map(({ id, name, email, company }) =>
        makeRow('lead', 'leads', marked(name || email || 'Lead', term), company || 'Lead', open('lead', id)),
      ),
    ...custom
      .best(term, 4)
      .map(({ type, rec }) =>
        makeRow(
          type,
          html`${_entityIconHtml(neighbours._edtDef?.(type)?.icon ?? 'file', 16)}`,
          marked(rec.name || 'Record', term),
          type,
          open(type, rec.id),
        ),
      ),
  ];
}
