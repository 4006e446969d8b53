// Draws the blocks of a registration page, for its guests and for the previews in the app.
import { attributes, escape, html, trusted, type Html } from '#core/page/html.ts';
import { initials } from '#core/shared/initials.ts';
import { phrase } from '#core/shared/phrase.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { BlockKind, EventBrand, HostGroup, PageBlock, PageView, PartnerLogo } from '../../shared/page-design.ts';
import { marked, ownNumber, richParts } from '../../shared/rich-text.ts';
import { whenLine } from '../../shared/when-line.ts';

export interface RenderOptions {
  /** Drawn inside the app: players and maps are pictured, and what guests see later is shown too. */
  preview?: boolean;
}

/** A host's words, with their lists and their bold and italic parts. */
export function richText(written: string): Html {
  const line = (words: string): Html => trusted(marked(escape(words)));
  return html`${richParts(written).map((part) => {
    const { tag, lines } = part;
    if (tag === 'p') return html`<p>${lines.map((words, at) => html`${at > 0 && html`<br />`}${line(words)}`)}</p>`;
    const items = lines.map((words, at) => html`<li${attributes({ value: ownNumber(part, at) })}>${line(words)}</li>`);
    return tag === 'ul' ? html`<ul>${items}</ul>` : html`<ol>${items}</ol>`;
  })}`;
}

const youTube = new RegExp(
  rawLines`
    ^(?:https?://)?(?:(?:www\.|m\.)?youtube(?:-nocookie)?\.com/(?:watch\?(?:[^#\s]*&)?v=|embed/|shorts/|live/)|youtu\.be/)
    ([\w-]{6,})
  `,
  'i',
);
const vimeo =
  /^(?:https?:\/\/)?(?:www\.|player\.)?vimeo\.com\/(?:video\/|channels\/[\w-]+\/|manage\/videos\/)?(\d+)(?:(?:\/|\?h=)([0-9a-f]+))?/i;

/** The player of a video's address; empty for a site that has none. */
export function videoEmbed(url: string): string {
  const [, tubeId] = youTube.exec(url.trim()) ?? [];
  if (tubeId) return `https://www.youtube-nocookie.com/embed/${tubeId}`;
  // A video that is not listed has its key in its address.
  const [, vimeoId, key] = vimeo.exec(url.trim()) ?? [];
  return vimeoId ? `https://player.vimeo.com/video/${vimeoId}${key ? `?h=${key}` : ''}` : '';
}

const minute = 60_000;

/** Brings the countdowns under `root` up to now. */
export function tick(root: ParentNode = document): void {
  for (const place of root.querySelectorAll<HTMLElement>('.cd[data-at]')) {
    const figures = place.querySelectorAll('b');
    if (figures.length !== 3) continue;
    const left = Math.max(0, Number(place.dataset['at']) - Date.now());
    const parts = [left / (1440 * minute), (left / (60 * minute)) % 24, (left / minute) % 60];
    for (const [at, part] of parts.entries()) figures[at]!.textContent = String(Math.floor(part));
  }
}

/** Where the event is, in one line; online it names what it is held on. */
export function placeLine({ location, address, brand }: Pick<PageView, 'location' | 'address' | 'brand'>): string {
  const virtual = brand.page?.virtual;
  const place = [location, address].filter(Boolean).join(', ');
  if (!virtual) return place;
  // Of an address that leads to no known service, "Online" is all that is known.
  const platform = virtual.platform === 'Online' ? '' : virtual.platform;
  if (virtual.format === 'hybrid' && place) return `${place} · and online${phrase(' on ', platform)}`;
  return `Online${phrase(' · ', platform)}`;
}

/** Leads to an online event; without its address it only shows that it will. */
export function joinButton({ page }: Partial<EventBrand>, url = ''): Html | '' {
  if (!page?.virtual) return '';
  const { platform } = page.virtual;
  const label = platform === 'Online' ? 'Join online' : `Join on ${platform || 'the meeting'}`;
  const shown = url
    ? html`<a class="button" href="${url}" target="_blank" rel="noreferrer">${label}</a>`
    : html`<span class="button">${label}</span>`;
  return html`<p>${shown}</p><p class="ev-quiet">The link is also in the confirmation and the reminders.</p>`;
}

/** A firm's logo, or its name where it has none. */
const mark = ({ name, logo }: Pick<PartnerLogo, 'name' | 'logo'>): Html =>
  logo ? html`<img src="${logo}" alt="${name}" title="${name}" />` : html`<b>${name}</b>`;

/** The host's logo, and with it those of the partners. `own` stands where the host has none. */
export function logoStrip({ page, logo: kitLogo }: Partial<EventBrand>, own = ''): Html | '' {
  const [logo, name, partners] = [page?.orgLogo || kitLogo || '', page?.orgName ?? '', page?.partners ?? []];
  const isNamed = Boolean(logo || (name && partners.length));
  if (!isNamed && !own && !partners.length) return '';
  return html`<div class="logos">
    ${!logo && own ? html`<span class="no-logo">${own}</span>` : isNamed && mark({ name, logo })}
    ${partners.length > 0 && (isNamed || own) && html`<small>with</small>`}
    ${partners.map(mark)}
  </div>`;
}

const portrait = (name: string, photo = ''): Html =>
  photo ? html`<img class="face" src="${photo}" alt="" />` : html`<span class="face" aria-hidden="true">${initials(name)}</span>`;

const lineOf = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(', ');

/** The hosts of one side under its name and logo. */
function hostGroup({ name, logo, url, people }: HostGroup): Html {
  const title = html`${logo && html`<img src="${logo}" alt="" />`}<b>${name}</b>`;
  return html`<div class="side">
    ${name && html`<div class="side-name">${/^https?:/i.test(url) ? html`<a href="${url}" target="_blank" rel="noreferrer">${title}</a>` : title}</div>`}
    <ul class="people">${people.map((one) => html`<li>${portrait(one.name)}<span><b>${one.name}</b>${one.title && html`<small>${one.title}</small>`}</span></li>`)}</ul>
  </div>`;
}

function hosts({ hosts: all, brand }: PageView): Html | '' {
  const groups = brand.page?.hostGroups ?? [];
  if (groups.length > 1 || groups[0]?.name) return html`<div class="sides">${groups.map(hostGroup)}</div>`;
  if (!all.length) return '';
  return html`<ul class="people">
    ${all.map((one) => html`<li>${portrait(one.name)}<span><b>${one.name}</b><small>${lineOf(one.title, one.company)}</small></span></li>`)}
  </ul>`;
}

function map(view: PageView, { preview }: RenderOptions): Html | '' {
  const words = placeLine(view);
  if (!words) return '';
  const { location, locationUrl, address, brand } = view;
  const place = lineOf(location, address);
  if (!place || brand.page?.virtual?.format === 'online') return html`<p class="where">${words}</p>`;
  const query = encodeURIComponent(address || location);
  const link = locationUrl || `https://www.google.com/maps/search/?api=1&query=${encodeURIComponent(place)}`;
  const shown = preview
    ? html`<div class="pictured">Map of ${address || location}</div>`
    : html`<iframe class="map" title="Map" loading="lazy" src="https://maps.google.com/maps?q=${query}&output=embed"></iframe>`;
  return html`<p class="where"><a href="${link}" target="_blank" rel="noreferrer">${words}</a></p>${shown}`;
}

function countdown({ startsAt }: PageView, { preview }: RenderOptions): Html | '' {
  if (!startsAt && !preview) return '';
  const units = ['days', 'hours', 'minutes'].map((unit) => html`<span><b>–</b> ${unit}</span>`);
  return html`<div${attributes({ class: 'cd', 'data-at': startsAt || undefined })}>${units}</div>`;
}

/** A narrow page breaks the line between the day and its time, and not within either; the mark between them shows only within a line. */
function wholeParts(line: string): Html[] {
  return line.split(' · ').map((part, at) => (at ? html` <span><i>·</i> ${part}</span>` : html`<span>${part}</span>`));
}

type Drawn = Html | Html[] | '' | false | null | undefined;
type Drawer<Kind extends BlockKind> = (block: PageBlock<Kind>, view: PageView, options: RenderOptions) => Drawn;

/** What each kind shows; one that has nothing to show is left out with its title. */
const drawers: { readonly [Kind in BlockKind]: Drawer<Kind> } = {
  when: (_, { when }) => when && html`<p class="when">${wholeParts(whenLine(when))}</p>`,
  countdown: (_, view, options) => countdown(view, options),
  text: ({ text, useDescription }, { description }) => {
    const words = useDescription ? description : text;
    return words?.trim() ? richText(words) : '';
  },
  agenda: ({ rows = [] }) =>
    rows.some(({ time, item }) => time || item) &&
    html`<ol class="agenda">
      ${rows.map(({ time, item, who }) => (time || item ? html`<li><b>${time}</b><span>${item}${who && html`<small>${who}</small>`}</span></li>` : ''))}
    </ol>`,
  speakers: ({ people = [] }) =>
    people.some(({ name }) => name) &&
    html`<ul class="speakers">
      ${people.map(({ name, title, company, linkedin, photo, blurb }) => {
        if (!name) return '';
        const shown = linkedin ? html`<a href="${linkedin}" target="_blank" rel="noreferrer">${name}</a>` : name;
        return html`<li>${portrait(name, photo)}<div><b>${shown}</b><small>${lineOf(title, company)}</small>${blurb && richText(blurb)}</div></li>`;
      })}
    </ul>`,
  partners: (_, { brand }) => {
    const shown = brand.page?.partners ?? [];
    return (
      shown.length > 0 &&
      html`<div class="logos">
        ${shown.map((one) => (/^https?:/i.test(one.url) ? html`<a href="${one.url}" target="_blank" rel="noreferrer">${mark(one)}</a>` : mark(one)))}
      </div>`
    );
  },
  hosts: (_, view) => hosts(view),
  faq: ({ items = [] }) =>
    items.some(({ q }) => q) && items.map(({ q, a }) => (q ? html`<details><summary>${q}</summary>${richText(a)}</details>` : html``)),
  gallery: ({ images = [] }) =>
    images.length > 0 && html`<div class="gallery">${images.map((image) => html`<img src="${image}" alt="" loading="lazy" />`)}</div>`,
  video: ({ url = '' }, _, { preview }) => {
    const player = videoEmbed(url);
    if (!player) return '';
    if (preview) return html`<div class="pictured">▶ Video</div>`;
    return html`<iframe class="video" title="Video" loading="lazy" allowfullscreen src="${player}"></iframe>`;
  },
  map: (_, view, options) => map(view, options),
  button: ({ label, url }) => label && url && html`<p><a class="button" href="${url}" target="_blank" rel="noreferrer">${label}</a></p>`,
  // Guests read it once they have registered.
  closing: ({ text }, { brand }, { preview }) =>
    preview && html`<div class="later"><small>Shown once a guest has registered</small>${text && richText(text)}${joinButton(brand)}</div>`,
};

/** The blocks that are on, in their order. */
export function render(blocks: readonly PageBlock[], view: PageView, options: RenderOptions = {}): Html {
  return html`${blocks.map((block) => {
    const content = block.on !== false && (drawers[block.kind] as Drawer<BlockKind>)(block as PageBlock, view, options);
    if (!content || (Array.isArray(content) && !content.length)) return '';
    return html`<section data-kind="${block.kind}">${block.title && html`<h2>${block.title}</h2>`}${content}</section>`;
  })}`;
}
