import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { Kin } from '../../shared/company-core.ts';

function line(label: string, value: Html): Html {
  return html`<div><dt class="cut">${label}</dt><dd class="cut">${value}</dd></div>`;
}

interface Member {
  name?: string;
  email?: string;
}

/** Who works with the company on the user's side; its owner first, with a star. */
function team({ accountTeam, accountOwner }: Fields): Html | '' {
  const owner = String(accountOwner ?? '').trim();
  const names = Array.isArray(accountTeam)
    ? (accountTeam as Member[]).map((one) => one?.name || one?.email || '')
    : String(accountTeam ?? '').split(',');
  const others = names.map((name) => name.trim()).filter((name) => name && name !== owner);
  if (!owner && !others.length) return '';
  return line(
    'Account team',
    html`<span title="${[owner, ...others].filter(Boolean).join(', ')}">${owner && html`<span class="star">★</span>`}${[owner, ...others].filter(Boolean).join(', ')}</span>`,
  );
}

function kin({ id, name }: Kin, at: number): Html {
  return html`${at > 0 && ', '}<button${attributes({ type: 'button', class: 'link', onclick: call('_openEntityPage', 'company', id) })}>${name}</button>`;
}

/** How well the account is known; who used to answer and went quiet has no letter any more. */
function grades({ rel, deals }: CardContext): Html | '' {
  if (!rel?.perContact.length) return '';
  const best = deals?.deals.toSorted((a, b) => b.score - a.score)[0];
  const { engagedCount, contactCount } = rel.metrics;
  const known = rel.ghosted
    ? html`<span class="grade" title="They used to answer and have gone quiet">Relationship <b>👻</b></span>`
    : on._scorePill('Relationship', rel.rating === '—' ? '' : rel.rating);
  const people = html`<span class="grade" title="${rel.depth.label}">Engaged <b>${engagedCount}/${contactCount}</b></span>`;
  return html`<p class="grades">${known}${people}${best && on._scorePill('Best deal', best.grade, best.score)}</p>`;
}

/** The fields of a company to read, and its place among others. */
export function companyView(context: CardContext): Html {
  const { type, record, family } = context;
  const more: (Html | '')[] = [
    on._cardFieldHidden('company', 'account_team') ? '' : team(record),
    family?.parent ? line('Part of', kin(family.parent, 0)) : '',
    family?.divisions.length ? line('Divisions', html`${family.divisions.map(kin)}`) : '',
  ];
  const rows = on._cardCoreRows(context, { except: ['accountTeam', 'accountOwner'], more });
  return html`${grades(context)}<dl class="facts">${rows}</dl>${on._zvCoreDesign(type, record)?.body}`;
}
