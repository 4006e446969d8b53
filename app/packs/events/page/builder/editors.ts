// The editor of each kind of block.
import { call, checked, element, event, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton } from '#core/page/kit.ts';
import { longest, mostPictures, type BlockKind, type PageBlock } from '../../shared/page-design.ts';
import { videoEmbed } from '../blocks/render.ts';
import { _epRtBar } from './rich-keys.ts';

interface LineOptions {
  type?: string;
  placeholder?: string;
  full?: boolean;
}

/** What a text may hold; `key` may lead into a list: `rows.2.time`. */
function mostOf(key: string): number | undefined {
  const part = key.split('.').at(-1) ?? '';
  return part in longest ? longest[part as keyof typeof longest] : undefined;
}

const line = (at: number, key: string, label: string, shown: string | undefined, { placeholder, ...more }: LineOptions = {}): Html =>
  field({
    label,
    over: true,
    value: shown,
    input: call('_epdSet', at, key, value),
    ...more,
    more: { placeholder, maxlength: mostOf(key) },
  });

/** A text with its toolbar. */
export function richArea(at: number, key: string, label: string, shown = '', placeholder = '', rows = 4, most?: number): Html {
  const id = `epdTa_${at}_${key}`;
  const own = {
    id,
    rows,
    placeholder,
    maxlength: most ?? mostOf(key),
    oninput: call('_epdSet', at, key, value),
    onkeydown: call('_epRtKey', event, element),
  };
  return html`<div class="cell full tall epd-rich">
    <div class="over"><label for="${id}">${label}</label><span class="grow"></span>${_epRtBar(id)}</div>
    <textarea${attributes(own)}>${shown}</textarea>
  </div>`;
}

/** The entries of a list, each with a way to take it out, and one to add another. */
function entries<Entry>(at: number, key: string, list: readonly Entry[], add: string, draw: (entry: Entry, path: string) => Html): Html {
  const one = (entry: Entry, index: number): Html =>
    html`<div class="epd-entry"><div class="form">${draw(entry, `${key}.${index}`)}</div>
      ${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_epdEntryRemove', at, key, index) })}</div>`;
  return html`${list.map(one)}${button({ label: add, icon: 'plus', small: true, press: call('_epdEntryAdd', at, key) })}`;
}

type Editor<Kind extends BlockKind> = (block: PageBlock<Kind>, at: number) => Html;
const told = (words: string): Html => html`<p class="muted">${words}</p>`;

const editors: { readonly [Kind in BlockKind]: Editor<Kind> } = {
  when: () => told('The day and time from the event’s card.'),
  countdown: () => told('Counts the days, hours and minutes until the event begins.'),
  text: ({ text, useDescription }, at) => html`${checkbox({
    label: 'Show the event’s description',
    checked: useDescription,
    change: call('_epdSwitch', at, 'useDescription', checked),
  })}
    ${!useDescription && richArea(at, 'text', 'Text', text, 'What is it about?', 8)}`,
  agenda: ({ rows = [] }, at) =>
    entries(
      at,
      'rows',
      rows,
      'Add a line',
      (row, path) =>
        html`${line(at, `${path}.time`, 'Time', row.time, { placeholder: '6:00 PM' })}${line(at, `${path}.who`, 'Who', row.who)}
        ${line(at, `${path}.item`, 'What happens', row.item, { full: true })}`,
    ),
  speakers: ({ people = [] }, at) =>
    entries(at, 'people', people, 'Add a speaker', (one, path) => {
      const index = Number(path.split('.')[1]);
      const photo = one.photo
        ? html`<img src="${one.photo}" alt="" />${button({ label: 'Remove photo', small: true, press: call('_epdPhotoClear', at, index) })}`
        : button({ label: 'Add a photo', icon: 'image', small: true, press: call('_epdPhoto', at, index) });
      return html`${line(at, `${path}.name`, 'Name', one.name)}${line(at, `${path}.title`, 'Title', one.title)}
      ${line(at, `${path}.company`, 'Company', one.company)}
      ${line(at, `${path}.linkedin`, 'LinkedIn', one.linkedin, { type: 'url', placeholder: 'https://' })}
      ${line(at, `${path}.blurb`, 'About', one.blurb, { full: true })}<div class="epd-photo full">${photo}</div>`;
    }),
  partners: () => told('The logos of the partners on the event’s card.'),
  hosts: () => told('The people who are linked to the event.'),
  faq: ({ items = [] }, at) =>
    entries(
      at,
      'items',
      items,
      'Add a question',
      (item, path) =>
        html`${line(at, `${path}.q`, 'Question', item.q, { full: true })}${richArea(at, `${path}.a`, 'Answer', item.a, '', 2)}`,
    ),
  gallery: ({ images = [] }, at) =>
    html`<div class="epd-pictures">
      ${images.map(
        (src, index) =>
          html`<span><img src="${src}" alt="" />${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_epdEntryRemove', at, 'images', index) })}</span>`,
      )}
      ${images.length < mostPictures && button({ label: 'Add pictures', icon: 'image', small: true, press: call('_epdPictures', at) })}
    </div>`,
  video: ({ url }, at) =>
    html`${line(at, 'url', 'YouTube or Vimeo link', url, { type: 'url', full: true, placeholder: 'https://' })}
    ${url && !videoEmbed(url) && html`<p class="hint soon">Only videos on YouTube and Vimeo can play on the page.</p>`}`,
  map: () => told('The place from the event’s card, with a map.'),
  button: ({ label, url }, at) =>
    html`${line(at, 'label', 'Words', label)}${line(at, 'url', 'Leads to', url, { type: 'url', placeholder: 'https://' })}`,
  closing: ({ text }, at) => richArea(at, 'text', 'Text', text, 'What a guest reads after registering', 4, longest.closing),
};

const untitled: readonly BlockKind[] = ['when', 'countdown', 'map', 'button'];

export function editorOf(block: PageBlock, at: number): Html {
  const title = !untitled.includes(block.kind) && line(at, 'title', 'Title', block.title, { full: true });
  return html`<div class="form">${title}${(editors[block.kind] as Editor<BlockKind>)(block as PageBlock, at)}</div>`;
}
