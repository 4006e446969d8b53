import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { Kin } from '../../shared/company-core.ts';
import { managersIn, ownTeam, type OwnMember } from '../../shared/own-team.ts';

function line(label: string, value: Html): Html {
  return html`<div><dt class="cut">${label}</dt><dd class="cut">${value}</dd></div>`;
}

/** Who works with the company on the user's side; its owner first, with a star. Managers whom the outreach log names can join them. */
function team({ id, accountTeam, accountOwner, nam }: Fields): Html {
  const members = ownTeam(accountTeam);
  const nameOf = ({ name, email }: Partial<OwnMember>): string => (name || email || '').trim();
  const owner = nameOf(members.find(({ isOwner }) => isOwner) ?? {}) || String(accountOwner ?? '').trim();
  const names = [owner, ...members.map(nameOf).filter((name) => name !== owner)].filter(Boolean);
  const chip = (name: string): Html => {
    const isOwner = name === owner;
    const member: Partial<OwnMember> = members.find((one) => nameOf(one) === name) ?? {};
    const memberId = member.id || member.email?.toLowerCase() || name;
    const press = call('_accountTeamMenu', element, 'company', String(id), { name, memberId, isOwner });
    const own = { type: 'button', class: 'link', 'data-team-name': name, 'aria-haspopup': 'menu', onclick: press };
    return html`<button${attributes(own)}>${isOwner && html`<span class="star">★</span>`}${name}</button>`;
  };
  const chips = names.map((name, at) => html`${at > 0 && ', '}${chip(name)}`);
  const add = html`<button type="button" class="link" onclick="${call('_teamPickOpen', String(id), element)}">+ Add</button>`;
  const fromLog = html`<button type="button" class="link" onclick="${call('_teamFromNam', String(id))}">⇧ From ZUD field</button>`;
  const known = new Set(names.map(nameKey));
  const hasMore = managersIn(String(nam ?? '')).some((name) => !known.has(nameKey(name)));
  return html`<div data-hide-key="account_team"><dt class="cut">Account team</dt><dd class="own-team"><span>${chips}</span>${add}${hasMore && fromLog}</dd></div>`;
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
    : on._scorePill('Relationship', rel.rating === '—' ? '' : rel.rating, null, rel.reason);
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
  return html`${on._hideHint('company')}${grades(context)}<dl class="facts">${rows}</dl>${on._zvCoreDesign(type, record)?.body}`;
}
