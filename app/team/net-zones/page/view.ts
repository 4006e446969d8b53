// One zone over the whole window: its page in a frame, under a bar with the history's check and the agreements.
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped } from '#core/page/questions.ts';
import { request } from '#core/shared/route.ts';
import { frameSandbox, netZonePage, type Summary } from '../shared/net-zone.ts';
import { _zvNzAgreeMount, isWriting } from './agreements.ts';
import { codeText } from './box.ts';
import { _zvNz, who } from './state.ts';
import { _zvNzLoad } from './zones.ts';

const openView = (): HTMLDialogElement | null => document.querySelector('dialog#zvNzView');

function header({ id, title, role, owner, members, me, code }: Summary): Html {
  const partners = members.filter(({ status }) => status === 'allowed');
  const others = [owner, ...partners].filter(({ email }) => email !== me).map(who);
  const names = new Intl.ListFormat('en').format(others) || 'no one yet';
  const shown = role === 'owner' ? partners.find((partner) => partner.code)?.code : code;
  return html`<div class="nz-line nz-head">
    ${button({ label: '← Back', small: true, press: call('_zvNzBack'), more: { id: 'zvNzBack' } })}
    <span class="nz-words"><b>${title}</b> <span class="nz-quiet">· connected in the app with ${names} · sealed between your two computers${codeText(shown)}</span></span>
    ${role === 'owner' && button({ label: 'Update page', small: true, press: call('_zvNzUpdate', id, element) })}
  </div>`;
}

export function _zvNzOpen(id: string): void {
  const zone = _zvNz.zones.find((one) => one.id === id);
  if (!zone) return;
  openView()?.close();
  const { path } = request(netZonePage, { id, p: zone.myRef });
  const frame = html`<iframe title="${zone.title}" src="${path}" sandbox="${frameSandbox}" referrerpolicy="no-referrer"></iframe>`;
  const view = openDialog({
    id: 'zvNzView',
    title: zone.title,
    body: html`${header(zone)}<div class="nz-stage">${frame}</div>`,
    closed: () => void _zvNzLoad(),
  });
  view.classList.add('nz-view');
  // Enter in a line of the agreements must not close the view.
  view.querySelector('form')?.addEventListener('submit', (submission) => submission.preventDefault());
  keepsTyped(view, isWriting);
  void _zvNzAgreeMount(id);
}

export async function _zvNzBack(): Promise<void> {
  const view = openView();
  if (view) await closeOrAsk(view, isWriting());
}
