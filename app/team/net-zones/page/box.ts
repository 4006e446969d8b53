// The connected zones, above the hosted ones on the Shares page.
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, pill } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { MemberSummary, Summary } from '../shared/net-zone.ts';
import { _zvNz, who } from './state.ts';

const partnerWords: Record<MemberSummary['status'], Parameters<typeof pill>> = {
  invited: ['Invited', 'muted'],
  accepted: ['Accepted', 'amber'],
  allowed: ['Connected', 'green'],
  declined: ['Declined', 'muted'],
  removed: ['Disconnected', 'muted'],
  left: ['Left', 'muted'],
};
const zoneWords: Partial<Record<Summary['status'], string>> = {
  invited: 'wants to work on it with you',
  accepted: 'has yet to allow this computer',
  removed: 'disconnected it',
};

export function codeText(code: string | undefined): Html {
  return html`${code && html` · safety code <span class="nz-code">${code}</span>`}`;
}

function partnerLine(id: string, member: MemberSummary): Html {
  const { email, name, status, computer, code = '', held } = member;
  const isOn = status === 'invited' || status === 'accepted' || status === 'allowed';
  return html`<div class="nz-line nz-partner">
    <span class="nz-words">${who(member)} ${pill(...partnerWords[status])}
      <span class="nz-quiet">${computer && html`computer <span class="nz-code">${computer}</span>`}${codeText(code)}${held && 'gets the invite once they have set up zovira'}</span></span>
    ${status === 'accepted' && button({ label: 'Allow', kind: 'primary', small: true, press: call('_zvNzAllow', id, email, element, code, name) })}
    ${isOn && button({ label: 'Remove', small: true, press: call('_zvNzDisconnect', id, email) })}
  </div>`;
}

function actionsOf({ id, role, status }: Summary): Html {
  if (status === 'invited')
    return html`${button({ label: 'Decline', small: true, press: call('_zvNzAnswer', id, false) })}
      ${button({ label: 'Accept', kind: 'primary', small: true, press: call('_zvNzAnswer', id, true) })}`;
  const goodbye = role === 'owner' ? 'Disconnect' : status === 'removed' ? 'Remove' : 'Leave';
  return html`${button({ label: goodbye, small: true, press: call('_zvNzDisconnect', id) })}
    ${role === 'owner' && button({ label: 'Update page', small: true, press: call('_zvNzUpdate', id, element) })}
    ${status === 'live' && button({ label: 'Open', kind: 'line', small: true, press: call('_zvNzOpen', id) })}`;
}

function zoneLines(zone: Summary): Html {
  const { id, title, role, status, company, owner, members, waiting, problems, pictures, code } = zone;
  const about = role === 'owner' ? company : status === 'live' ? `from ${owner.email}` : `${owner.email} ${zoneWords[status]}`;
  return html`<div class="nz-zone" data-net-zone="${id}">
    <div class="nz-line">
      <span class="nz-words"><b>${title}</b>
        ${waiting > 0 && pill(`${counted(waiting, 'agreement')} waiting`, 'amber')}
        ${problems > 0 && pill(`${counted(problems, 'change')} refused`, 'red')}
        <span class="nz-quiet">${about}${codeText(code)}${Boolean(pictures?.left) && ` · ${counted(pictures?.left ?? 0, 'picture')} not carried along`}</span></span>
      ${actionsOf(zone)}
    </div>
    ${role === 'owner' && members.map((member) => partnerLine(id, member))}
  </div>`;
}

let painted = '';

export function paintBox(): void {
  const list = document.getElementById('saProspectRooms');
  const earlier = document.getElementById('zvNz');
  const { zones } = _zvNz;
  const { text } = card({ title: 'Connected in the app', count: zones.length, body: zones.map(zoneLines), more: { id: 'zvNz' } });
  // The same again would only take the focus away.
  if (earlier && text === painted) return;
  earlier?.remove();
  painted = text;
  if (!list || !zones.length) return;
  const filters = list.querySelector(':scope > #zvZfm');
  (filters ?? list).insertAdjacentHTML(filters ? 'afterend' : 'afterbegin', text);
}
