// The ways into a zone's series of emails. Its window comes with the first opening.
import { ask } from '#core/page/ask.ts';
import { call, element, loader, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, partHead, pill, row, sectionHead } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { isCustomerZone, type ZoneRow } from '#zones/hub/shared/zone.ts';
import { campaignSetup, dueMails, sendMailNow, type CampaignView, type DueMail } from '../shared/campaign.ts';

type About = Pick<ZoneRow, 'id'> & Partial<Pick<ZoneRow, 'published' | 'teamZone' | 'variant' | 'entityType'>>;

export function _zvZoneCampBtn(zone: About): Html {
  if (!zone.published || zone.teamZone || zone.variant || !isCustomerZone(zone)) return html``;
  const title = 'The series of emails this zone sends about itself: what is on it, why it fits, pricing, customer examples';
  return button({ label: 'Email series', icon: 'mail', small: true, press: call('_zvZoneCampOpen', zone.id), more: { title } });
}

/** Offers a series once for each zone, after a publish, as soon as somebody is on it who could be written to. */
export async function _zvZoneCampOffer(id: string): Promise<void> {
  const setup = await ask(campaignSetup, { id });
  const key = `zvZcOffered:${id}`;
  if (!setup.ok || !setup.eligible || !setup.people.length || setup.campaign || kept(key)) return;
  keep(key, '1');
  document.getElementById('zvZcOffer')?.remove();
  const card = Object.assign(document.createElement('aside'), { id: 'zvZcOffer', className: 'pop zc-offer', ariaLabel: 'Email series' });
  card.innerHTML = html`<p class="strong">Send an email series for this zone?</p>
    <p class="hint">Five emails over two weeks, written from what is on the zone and shaped for each person. You read them before anything goes.</p>
    <div class="zc-line"><span class="grow"></span>${button({ label: 'Not now', small: true, press: call('_zvZoneCampLater', element) })}
      ${button({ label: 'Set it up', small: true, kind: 'line', press: call('_zvZoneCampOpen', id) })}</div>`.text;
  // It speaks of the zone in the builder, so it stays with that when the user goes elsewhere, and goes with it.
  (document.getElementById('rbLeft')?.closest('[data-rb-host]') ?? document.body).append(card);
}

export function _zvZoneCampLater(pressed: Element): void {
  pressed.closest('#zvZcOffer')?.remove();
}

function standing({ status, mode, tracks }: CampaignView): Html {
  const sent = tracks.flatMap(({ steps }) => steps).filter((step) => step.status === 'sent').length;
  if (status === 'stopped') return html`Stopped. ${sent} sent.`;
  const active = tracks.filter((track) => track.status === 'active');
  const waiting = active.flatMap(({ steps }) => steps).filter((step) => step.status === 'review' && !step.skip).length;
  return html`${counted(active.length, 'person', 'people')} · ${sent} sent${waiting > 0 ? html` · <b class="soon">${waiting} waiting for your OK</b>` : mode === 'auto' && ' · sending automatically'}`;
}

async function fillRow(id: string): Promise<void> {
  const setup = await ask(campaignSetup, { id });
  const row = document.querySelector<HTMLElement>(`.zv-series[data-id="${CSS.escape(id)}"]`);
  if (!row) return;
  row.hidden = !setup.ok || !setup.eligible;
  if (!setup.ok) return;
  const { campaign } = setup;
  const words = campaign ? standing(campaign) : 'Five emails over two weeks, written from this zone for each person on it.';
  const open = button({ label: campaign ? 'Open' : 'Set up', kind: 'line', small: true, press: call('_zvZoneCampOpen', id) });
  row.innerHTML = html`<p class="sm strong">EMAIL SERIES</p><p class="hint">${words}</p><div class="rb-choices">${open}</div>`.text;
}

/** The line of a zone's panel; it fills itself once it stands in the page. */
export function _zvZoneCampRow(zone: Pick<About, 'id'>, status: Pick<About, 'variant' | 'entityType'> = {}): Html {
  if (!zone.id || status.variant || status.entityType === 'buyer_zone') return html``;
  void fillRow(zone.id);
  return html`<div class="zv-series" data-id="${zone.id}"><p class="muted">Email series...</p></div>`;
}

interface Sent {
  title: string;
  subject: string;
  sentAt: string;
  openAt: string;
  clickAt: string;
  name?: string;
}
const dayOf = (at: string): string => new Date(at).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });

/** The mails that a series sent, in the panel of its zone's usage. */
export function _zvZoneCampUsage({ series = [] }: { series?: readonly Sent[] }): Html {
  if (!series.length) return html``;
  const isForMany = new Set(series.map(({ name }) => name)).size > 1;
  const line = ({ sentAt, title, subject, openAt, clickAt, name }: Sent): Html => {
    const [words, tone] = clickAt
      ? [`clicked through ${dayOf(clickAt)}`, 'ok']
      : openAt
        ? [`opened ${dayOf(openAt)}`, '']
        : ['not opened yet', 'muted'];
    return html`<li><span class="num muted">${dayOf(sentAt)}</span><span class="grow cut" title="${name}"><b>${title}</b> ${subject}${isForMany && name && html` <span class="muted">to ${name}</span>`}</span><span class="${tone}">${words}</span></li>`;
  };
  return html`${sectionHead({ title: 'Email series', count: series.length })}<ul class="zc-sent">${series.map(line)}</ul>`;
}

/** The mails that series send by themselves, under the queue of scheduled mail. */
export async function _zvZoneCampDue(place: HTMLElement): Promise<void> {
  const answer = await ask(dueMails, {});
  if (!answer.ok) return;
  const one = ({ roomId, ref, key, zone, name, title, subject, dueAt, handed }: DueMail): Html =>
    row({
      title: `${name} · ${title}`,
      detail: `${subject} · ${zone}`,
      figure: dayOf(dueAt),
      press: call('_zvZoneCampOpen', roomId),
      actions: handed
        ? pill('WITH THE CLOUD', 'muted')
        : button({ label: 'Send now', small: true, press: call('_zvZoneCampDueNow', roomId, ref, key, element) }),
    });
  const { mails } = answer;
  place.className = 'zc-due';
  const head = partHead({ title: 'Email series of zones', count: mails.length });
  rewrite(place, html`${mails.length > 0 && [head, ...mails.map(one)]}`);
}

export async function _zvZoneCampDueNow(id: string, ref: string, key: string, pressed: HTMLButtonElement): Promise<void> {
  const place = pressed.closest<HTMLElement>('.zc-due');
  pressed.disabled = true;
  const answer = await ask(sendMailNow, { id, ref, key });
  if (answer.ok) on.showToast({ kind: 'success', title: 'Sent' });
  else on.showToast({ kind: 'error', title: 'Email series', msg: answer.error });
  if (place) await _zvZoneCampDue(place);
  pressed.disabled = false;
}

const series = loader(() => import('./window.ts'));

export async function _zvZoneCampOpen(id: string): Promise<void> {
  document.getElementById('zvZcOffer')?.remove();
  await (await series()).open(id);
}

/** Draws the line of a zone's panel anew, if it shows. */
export function _zvZoneCampRedraw(id: string): void {
  void fillRow(id);
}
