// What the organization says of itself, and its own teammates, who need not use the app.
import { ask } from '#core/page/ask.ts';
import { drawInto, setValue, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, field, iconButton, row, sectionHead, textArea } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { changeOrg, type TeamMember } from '../../shared/routes.ts';
import { changeAccountTeam, type Member } from '../../shared/account-team.ts';
import { _orgAdminLoad } from './admin.ts';
import { drawJoinBox } from './membership.ts';
import { _orgRenderTeam } from './people.ts';
import { _orgData, _orgKeep } from './state.ts';

const ofMember = ['name', 'email', 'role', 'phone', 'city', 'state'] as const;
const inputOf = (key: string): string => `orgMember-${key}`;
const labels = { name: 'Name', email: 'Email', role: 'Role', phone: 'Phone', city: 'City', state: 'State' };

function memberRow({ id, name, email, role, phone, city, state }: TeamMember): Html {
  const place = [city, state].filter(Boolean).join(', ');
  const reach = [phone && `☎ ${phone}`, place && `📍 ${place}`].filter(Boolean).join(' · ');
  return row({
    mark: avatar({ name: name || email || '', size: 28 }),
    title: [name || email || 'Teammate', role].filter(Boolean).join(' · '),
    detail: [email, reach].filter(Boolean).join(' · '),
    actions: iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_orgRemoveMember', id) }),
  });
}

function addForm(): Html {
  const inputs = ofMember.map((key) => field({ label: labels[key], type: key === 'email' ? 'email' : 'text', more: { id: inputOf(key) } }));
  return html`<details class="org-add" data-enter><summary>Add a teammate</summary>${inputs}
    <div class="acts">${button({ label: 'Add', kind: 'line', press: call('_orgAddMember') })}</div></details>`;
}

export function _orgRender(): void {
  const { name, productInfo, accountTeam = [] } = _orgData ?? {};
  // Whoever is being typed in stays when the record changes.
  if (!document.getElementById('orgRecord')) drawInto('orgRecordMount', html`<div id="orgRecord"></div>${addForm()}`);
  const place = document.getElementById('orgRecord');
  const content = html`${field({ label: 'Name', value: name, change: call('_orgSaveName'), more: { id: 'orgName', placeholder: 'Your company' } })}
      ${textArea({ label: 'What you sell', rows: 4, value: productInfo, change: call('_orgSaveProduct'), more: { id: 'orgProductInfo' } })}
      ${sectionHead({ title: 'Support team', count: accountTeam.length })}
      ${accountTeam.length ? accountTeam.map(memberRow) : empty({ text: 'People who help on every account, with or without the app.' })}`;
  // Written into the text, its first empty line would be lost.
  if (place && rewrite(place, content)) setValue('orgProductInfo', productInfo ?? '');
}

async function save(change: { name?: string; productInfo?: string }, done: string): Promise<void> {
  const answer = await ask(changeOrg, change);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Not saved', msg: answer.error });
  _orgKeep.record(answer.org);
  on.showToast({ kind: 'success', title: done });
}
export async function _orgSaveName(): Promise<void> {
  await save({ name: typed('orgName') }, 'Saved');
  await _orgAdminLoad();
  drawJoinBox();
}
export const _orgSaveProduct = (): Promise<void> => save({ productInfo: typed('orgProductInfo') }, 'Product info saved');

async function changeTeam(change: { op: 'add'; member: Member } | { op: 'remove'; memberId: string }): Promise<boolean> {
  const answer = await ask(changeAccountTeam, { entityType: 'org', entityId: 'org_main', ...change });
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Not saved', msg: answer.error });
    return false;
  }
  _orgKeep.record({ ...(_orgData ?? { id: 'org_main' }), accountTeam: answer.accountTeam });
  _orgRender();
  return true;
}

export async function _orgAddMember(): Promise<void> {
  const member = Object.fromEntries(ofMember.map((key) => [key, typed(inputOf(key))])) as unknown as Member;
  if (!member.name && !member.email) return void on.showToast({ kind: 'warning', title: 'Add a name or email' });
  if (!(await changeTeam({ op: 'add', member }))) return;
  for (const key of ofMember) setValue(inputOf(key), '');
  await _orgRenderTeam();
}

export async function _orgRemoveMember(memberId: string): Promise<void> {
  if (await changeTeam({ op: 'remove', memberId })) await _orgRenderTeam();
}
