/** The registration page as it will look, drawn as its guests get it; nothing in it runs. */
import { html, trusted } from '#core/page/html.ts';
import { registrationForm } from '../blocks/form.ts';
import { pageLook, pageMain } from '../blocks/page.ts';
import css from '../public/event.css?inline';
import { defaultBlocks, type EventBrand, type PageView } from '../../shared/page-design.ts';
import { hoursText } from '../../shared/new-event.ts';
import { pageWhen } from '../../shared/virtual.ts';
import { evFields, type EvView, seatsOf } from './state.ts';
import { platformOf } from './words.ts';

const plainBrand: EventBrand = { primary: '#14171f', accent: '#4f46e5', font: '', logo: '', footer: '' };

function viewOf({ o, setup }: EvView): PageView {
  const brand = setup?.brand ?? plainBrand;
  const joinUrl = o.kind === 'in_person' ? '' : o.joinUrl.trim();
  const hosts = o.team.filter(({ role }) => role === 'host');
  const named = hosts.map(({ name, sub }) => {
    const [title = '', company = ''] = sub.split(' · ');
    return { name, title, company };
  });
  const page = brand.page ?? { orgLogo: '', orgName: '', partners: [], hostLogos: {}, hostGroups: [] };
  const virtual = o.kind === 'in_person' ? null : { format: o.kind, joinUrl, platform: platformOf(joinUrl), label: 'Online' };
  return {
    title: o.name.trim() || 'Your event',
    when: pageWhen({ id: '', date: o.date, time: hoursText(o), eventFormat: o.kind }),
    location: o.kind === 'online' ? '' : o.location.trim(),
    locationUrl: '',
    address: o.kind === 'online' ? '' : o.address.trim(),
    description: o.description,
    hosts: named.length > 0 ? named : [{ name: setup?.user || 'You', company: page.orgName }],
    contactEmail: '',
    startsAt: 0,
    brand: { ...brand, page: { ...page, virtual } },
  };
}

export function evPrevPaint(view: EvView): void {
  const frame = document.querySelector<HTMLIFrameElement>('#zvsEvPrev');
  if (!frame) return;
  const page = viewOf(view);
  const look = Object.entries(pageLook(page.brand))
    .map(([property, given]) => `${property}:${given}`)
    .join(';');
  const form = registrationForm({ form: evFields(view.o), contactEmail: '' });
  const main = pageMain({ ...page, blocks: defaultBlocks(), headerImage: view.o.banner }, form, { preview: true });
  const seats = seatsOf(view.o);
  const shown = seats ? main.text.replace('● Open registration', `● ${seats} spots left`) : main.text;
  // Only what changed is drawn anew, so that the page stays where it was scrolled to.
  const place = frame.contentDocument?.getElementById('event');
  if (place) {
    place.ownerDocument.documentElement.style.cssText = look;
    place.innerHTML = shown;
    return;
  }
  frame.srcdoc =
    html`<!doctype html><html lang="en" style="${look}"><head><meta charset="utf-8" /><style>${trusted(css)}</style></head><body><div id="event">${trusted(shown)}</div></body></html>`.text;
}
