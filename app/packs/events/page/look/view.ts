// The registration page as the previews show it: from what the event's card holds now.
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { text } from '#book/records/shared/first-text.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { usualKit } from '#insight/reports/shared/brand-kit.ts';
import type { EventRecord } from '../../shared/event.ts';
import { _evFieldKeysOf, timeFields } from '#day/calendar/shared/event-time.ts';
import { defaultBlocks, fieldKey, mostPartners, type FormField, type PageBlock, type PageView } from '../../shared/page-design.ts';
import { _evVirtualOf, pageWhen } from '../../shared/virtual.ts';
import { registrationForm } from '../blocks/form.ts';
import { pageLook, pageMain } from '../blocks/page.ts';
import { _epRoom } from '../card/open-page.ts';
import { _epPartnersNow } from '../card/partners.ts';
import css from '../public/event.css?inline';
import { _epHostGroupsNow, _epHostLogosNow, _epHostsAt, _epHostsLoad, _epHostsNow } from './hosts.ts';
import { kitNow } from './kits.ts';
import { _epImgData, _epImgTouched } from './pictures.ts';

export const usualAccent = '#9333ea';

const typed = (id: string): string | undefined => document.querySelector<HTMLInputElement>(`#${id}`)?.value.trim();

function openEvent(): EventRecord {
  return (on._entityDetailState?.record ?? { id: '' }) as EventRecord;
}

/** Where the event's mail comes from; the event service has an address of its own, which it keeps to itself. */
export function senderAddress(): string {
  const { eventSendVia, userEmail = '' } = on._zvCfgCache ?? {};
  return eventSendVia === 'relay' ? '' : userEmail;
}

/** The user's own side, as the page names it. */
function organization(): { name: string; logo: string; user: string; email: string } {
  const config = (on._zvCfgCache ?? {}) as { readonly [key: string]: unknown };
  const first = (...keys: string[]): string => keys.map((key) => text(config[key])).find(Boolean) ?? '';
  const logo = first('orgLogoUrl', 'orgLogo');
  return {
    name: first('orgName', 'companyName'),
    logo: /^(?:https:\/\/|data:image\/)/i.test(logo) ? logo : '',
    user: first('userName') || 'You',
    email: first('userEmail'),
  };
}

/** The event as its page will show it: what the card holds, typed or not, else what is on the record. */
export function evFromCard(record: EventRecord = openEvent()): PageView {
  const own = organization();
  const keys = _evFieldKeysOf(record);
  const [time, zone] = [typed('epF_time_t'), typed('epF_time_z')];
  const joinUrl = typed('epJoinUrl') ?? text(record.joinUrl);
  const shown = {
    ...record,
    ...timeFields(record, time, zone),
    [keys.date]: typed('epF_date') ?? text(record[keys.date]),
    joinUrl: wholeAddress(joinUrl),
    eventFormat: typed('epFormat') ?? record.eventFormat,
  } as EventRecord;
  const { online, ...virtual } = _evVirtualOf(shown);
  const isLoaded = _epHostsAt.rid === record.id && _epHostsNow;
  const kit = kitNow(record.brandKitId);
  return {
    title: (typed('epF_name') ?? text(record.name)) || 'Event title',
    when: pageWhen(shown),
    location: typed('epF_location') ?? text(record.location),
    locationUrl: wholeAddress(typed('epF_locurl') ?? text(record.locationUrl)),
    address: typed('epF_address') ?? text(record.address),
    description: typed('epF_desc') ?? text(record.description),
    hosts: isLoaded ? isLoaded.slice(0, 8) : [{ name: own.user, company: own.name }],
    contactEmail: own.email,
    startsAt: 0,
    brand: {
      primary: kit?.primaryColor || usualKit.primaryColor,
      accent: typed('epTheme_accent') || text(record.themeAccent) || kit?.accentColor || usualKit.primaryColor,
      font: kit?.fontFamily || usualKit.fontFamily,
      logo: kit?.logoBase64 ?? '',
      footer: kit?.footerText ?? '',
      page: {
        virtual: online ? virtual : null,
        orgLogo: own.logo,
        orgName: own.name,
        partners: _epPartnersNow.slice(0, mostPartners).map(({ name, logo }) => ({ name, logo, url: '' })),
        hostLogos: isLoaded ? _epHostLogosNow : {},
        hostGroups: isLoaded ? _epHostGroupsNow : [],
      },
    },
  };
}

/** The header picture that the page will have: the one that waits, else the one that is live, or that of the event before. */
export const headerNow = (): string => (_epImgTouched ? _epImgData : ((_epRoom ?? openEvent()._pictures)?.headerImage ?? ''));

export interface PreviewOptions {
  ev: PageView;
  blocks?: readonly PageBlock[];
  fields: readonly (Pick<FormField, 'label' | 'type' | 'required'> & Partial<FormField>)[];
  img: string;
  accent?: string;
}

/** The whole page as a document for a preview's frame. */
export function _epPreviewDoc({ ev, blocks = defaultBlocks(), fields, img, accent = usualAccent }: PreviewOptions): string {
  const form = fields.map((field, at) => ({ ...field, key: field.key || fieldKey(field.label) || `f${at}` }));
  const page = { ...ev, brand: { ...ev.brand, accent }, blocks, headerImage: img };
  const style = Object.entries(pageLook(page.brand)).map(([property, given]) => `${property}:${given}`);
  const card = registrationForm({ form, contactEmail: ev.contactEmail });
  return html`<!doctype html><html lang="en" style="${style.join(';')}"><head><meta charset="utf-8" /><base target="_blank" />
    <title>Preview</title></head><body>${pageMain(page, card, { preview: true })}</body></html>`.text.replace(
    '</head>',
    () => `<style>${css}</style></head>`,
  );
}

/** Shows a document in a preview's frame; one that shows a page already keeps its place in it. */
export function paint(frame: HTMLIFrameElement | null, page: string): void {
  const shown = frame?.contentDocument;
  if (!frame || !shown?.querySelector('main')) return void (frame && (frame.srcdoc = page));
  const next = new DOMParser().parseFromString(page, 'text/html');
  const at = shown.documentElement.scrollTop;
  shown.documentElement.style.cssText = next.documentElement.style.cssText;
  shown.body.replaceWith(shown.adoptNode(next.body));
  shown.documentElement.scrollTop = at;
}

/** The open event's page for the preview beside its card; empty when it can't be drawn. */
export function _epPreviewMain(): string {
  const event = openEvent();
  void _epHostsLoad(event.id, false, _epPreviewRefresh);
  try {
    const ev = evFromCard(event);
    const blocks = event.pageBlocks?.length ? event.pageBlocks : defaultBlocks();
    return _epPreviewDoc({ ev, blocks, fields: event.pageForm?.fields ?? [], img: headerNow(), accent: ev.brand.accent });
  } catch {
    return '';
  }
}

export function _epPreviewRefresh(): void {
  const frame = document.querySelector<HTMLIFrameElement>('#epPrevFrame');
  if (frame) paint(frame, _epPreviewMain());
}
