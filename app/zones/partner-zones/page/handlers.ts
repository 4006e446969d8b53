// The ways into Partner Zones, and the people of one partner page. The walk comes with its first opening.
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { recipientLine, typedAddresses } from '#core/shared/typed-recipients.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, loader, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, card, checkbox, field, iconButton, pill, row } from '#core/page/kit.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { addPeople, partnerStatus, removePerson, type PeopleAdded } from '../shared/partner-zone.ts';
import { asksOf, peopleOf } from '../shared/page-people.ts';

const walk = loader(() => import('./walk.ts'));

/** The list of partners, from which the walk is begun. */
export async function _zvPartnerZonePick(): Promise<void> {
  await (await walk()).openList();
}
/** Makes, or changes, the pages of one partner's people. */
export async function _zvPartnerZone(partnerId: string): Promise<void> {
  await (await walk()).open(partnerId);
}

interface About {
  id?: string;
  record?: { id?: string };
}
/** A line for a record's card. The card doesn't know whether the record is a partner, so the line stays empty until the app has said so. */
export function _zvPartnerZoneEntry({ id = '', record }: About): Html {
  const partnerId = record?.id || id;
  if (!partnerId) return html``;
  void ask(partnerStatus, { partnerId, light: '1' }).then((answer) => {
    const place = document.querySelector(`.zv-pz-entry[data-id="${CSS.escape(partnerId)}"]`);
    if (!place || !answer.ok) return;
    const { live } = answer;
    const words = live
      ? `A partner zone is live for ${live} of their people.`
      : 'A partner zone gives each of their people one page with every account you work together.';
    const open = button({
      label: live ? 'Edit the partner zone…' : 'Set up a partner zone…',
      small: true,
      kind: 'line',
      press: call('_zvPartnerZone', partnerId),
    });
    place.innerHTML = html`<p class="pz-note">${words}</p>${open}`.text;
  });
  return html`<div class="zv-pz-entry" data-id="${partnerId}"></div>`;
}

type Kind = 'success' | 'error' | 'info' | 'warning';
const tell = (kind: Kind, title: string, msg?: string): unknown => on.showToast({ kind, title, msg });
const boxOf = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;

/** Who reads a partner's page, and whom they asked for; for the side of that page. */
export function _zvPpCard(zone: WorkZone): Html {
  if (!zone.partnerId) return html``;
  const people = peopleOf(zone).map(({ name, email, title, first }) =>
    row({
      mark: avatar({ name: name || email }),
      title: name || email,
      detail: [title, name && email].filter(Boolean).join(' · '),
      actions: first
        ? pill('THEIR PAGE', 'muted')
        : iconButton({
            label: `Take ${name || email} off the page`,
            icon: 'close',
            small: true,
            press: call('_zvPpRemove', element),
            more: { 'data-email': email },
          }),
    }),
  );
  const asks = asksOf(zone).map(({ name, email, by, note }) =>
    row({
      title: `${by || 'A reader'} asks for ${name || email}`,
      detail: note || email,
      actions: button({ label: 'Fill in', small: true, kind: 'line', press: call('_zvPpFill', email, name) }),
    }),
  );
  return card({
    title: 'People',
    count: people.length,
    actions: button({ label: 'Edit the partner zone', small: true, press: call('_zvPartnerZone', zone.partnerId) }),
    body: html`<div id="zvPpBox" data-id="${zone.id}">${asks}${people}
      <div data-enter>${field({ label: 'Email', more: { id: 'zvPpEmail', placeholder: 'One or several addresses' } })}${field({ label: 'Name', more: { id: 'zvPpName' } })}
      <div class="pz-foot">${checkbox({ label: 'Send them their link', checked: true, more: { id: 'zvPpSend' } })}<span class="grow"></span>
      ${button({ label: 'Add', kind: 'line', small: true, press: call('_zvPpAdd') })}</div></div></div>`,
  });
}

export function _zvPpFill(email: string, name: string): void {
  const [address, named] = [boxOf('zvPpEmail'), boxOf('zvPpName')];
  if (address) address.value = email;
  if (named) named.value = name;
  address?.focus();
}

async function sendLinks({ roomId, refs, published }: PeopleAdded, addresses: readonly string[]): Promise<void> {
  const known = addresses.flatMap((email) => refs[email] ?? []);
  if (!roomId || !known.length) {
    const msg = published
      ? 'Their link could not be found yet. Press Update now, then send the link.'
      : 'Publish the page, then send the link.';
    return void tell('warning', 'Added', msg);
  }
  const answer = await ask(sendInvites, { id: roomId, refs: known, resend: true }).catch(() => undefined);
  if (answer?.ok && answer.sent && !answer.errors.length)
    return void tell('success', 'Added, and the link is sent', `To ${addresses.join(', ')}.`);
  const errors = answer?.ok ? answer.errors.map(({ email, error }) => `${email}: ${error}`).join('; ') : answer?.error;
  const msg = answer ? errors || 'Use Send the team the link, or copy it.' : 'The app could not be reached.';
  tell('warning', 'Added, but the link was not sent', msg);
}

let isAdding = false;

export async function _zvPpAdd(): Promise<void> {
  const id = boxOf('zvPpBox')?.dataset['id'] ?? '';
  const line = boxOf('zvPpEmail')?.value ?? '';
  const addresses = typedAddresses(line);
  if (!addresses.length) return void tell('info', 'Type their email address');
  if (isAdding) return;
  isAdding = true;
  const [name, sends] = [boxOf('zvPpName')?.value.trim() ?? '', boxOf('zvPpSend')?.checked];
  // What is copied from a mail brings their names along.
  const names = new Map(_emailHeaderAddrs(recipientLine(line)).map((one) => [one.email, one.name]));
  const people = addresses.map((email, at) => ({ email, name: (!at && name) || names.get(email) }));
  const answer = await ask(addPeople, { id, people }).catch((error: Error) => ({ ok: false as const, error: error.message }));
  isAdding = false;
  if (!answer.ok) return void tell('error', 'Not added', answer.error || 'Could not add them.');
  const { added, already, bad, full, pubError } = answer;
  if (bad.length) tell('warning', 'Not an email address', bad.join(', '));
  if (full) tell('warning', 'The page is full', 'Take somebody off before you add more.');
  if (!added.length) tell('info', 'Already on the page', already.join(', '));
  if (!added.length && !sends) return;
  if (pubError) tell('warning', 'Added, but the page did not update', pubError);
  if (sends) await sendLinks(answer, added.length ? added : already);
  else tell('success', 'Added to the page', added.join(', '));
  await on._wzReopen(id);
}

export async function _zvPpRemove(pressed: HTMLElement): Promise<void> {
  const id = pressed.closest<HTMLElement>('#zvPpBox')?.dataset['id'] ?? '';
  const { email = '' } = pressed.dataset;
  if (!(await on.showConfirm(`Take ${email} off the page?`, ['Their link stops opening it.'], 'Take off'))) return;
  const answer = await ask(removePerson, { id, email });
  if (!answer.ok) return void tell('error', 'Not removed', answer.error);
  if (answer.pubError) tell('warning', 'Taken off, but their link still opens the page', `Press Update now: ${answer.pubError}`);
  else tell('success', 'Taken off the page', 'Their link no longer opens it.');
  await on._wzReopen(id);
}
