import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import type { Fields } from '#records/shared/first-text.ts';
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
  const names = Array.isArray(accountTeam) ? (accountTeam as Member[]).map((one) => one?.name || one?.email || '') : String(accountTeam ?? '').split(',');
  const others = names.map((name) => name.trim()).filter((name) => name && name !== owner);
  if (!owner && !others.length) return '';
  return line('Account team', html`<span title="${[owner, ...others].filter(Boolean).join(', ')}">${owner && html`<span class="star">★</span>`}${[owner, ...others].filter(Boolean).join(', ')}</span>`);
}

function kin({ id, name }: Kin, at: number): Html {
  return html`${at > 0 && ', '}<button${attributes({ type: 'button', class: 'link', onclick: call('_openEntityPage', 'company', id) })}>${name}</button>`;
}

/** The fields of a company to read, and its place among others. */
export function companyView(context: CardContext): Html {
  const { type, record, family } = context;
  const group = [
    family?.parent && line('Part of', kin(family.parent, 0)),
    Boolean(family?.divisions.length) && line('Divisions', html`${family?.divisions.map(kin)}`),
  ];
  const members = !on._cardFieldHidden('company', 'account_team') && team(record);
  const rows = on._cardCoreRows(context, ['accountTeam', 'accountOwner']);
  return html`<dl class="facts">${rows}${members}${group}</dl>${on._zvCoreDesign(type, record)?.body}`;
}
