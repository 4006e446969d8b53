import type { Store } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Block, CatalogEntry, Field, FormKind, Item, Page, PlainField, Website } from '../../shared/website.ts';
import { html, type Markup, type Piece } from '../text.ts';

/** What a block may read while the site is built. */
export interface LoadContext {
  store: Store;
  /** `YYYY-MM-DD`. */
  today: string;
  page: Page;
  /** Whether the user, or somebody they manage, sells the home; all are theirs while nobody can tell. */
  isOwnHome?: ((listing: AnyRecord) => Promise<boolean>) | undefined;
  /** Shared by all blocks of one build. */
  cache: Map<string, unknown>;
  /** Pages that blocks add to the site's own. */
  extraPages: ExtraPage[];
}
export interface ExtraPage {
  id: string;
  /** The path between the slashes: `listings/12-elm-street`. */
  slug: string;
  title: string;
  description: string;
  /** The source of the photo that shows where the page is shared. */
  image?: string;
  structured?: object;
  render(R: Render): Markup;
}

export interface Render {
  site: Website;
  preview: boolean;
  formKey: string;
  esc(text: unknown): string;
  md(text: unknown): Markup;
  /** The address of a photo; `absolute` with the site's domain, for those who read it elsewhere. */
  img(src: unknown, absolute?: boolean): string;
  link(value: unknown): string;
  href(path: string): string;
  pageHref(page: { slug: string }): string;
  fmtDate(date: unknown, parts?: Intl.DateTimeFormatOptions): string;
  money(amount: unknown): string;
  /** Hands the page data for search engines, in the words of schema.org. */
  structured(data: object): void;
}

export interface BlockKind<Data = unknown> extends Omit<CatalogEntry, 'available' | 'kind' | 'hint' | 'form' | 'defaults' | 'needs'> {
  hint?: string;
  form?: FormKind;
  needs?: readonly string[];
  defaults?: CatalogEntry['defaults'];
  load?(context: LoadContext, block: Block): Promise<Data>;
  /** Nothing leaves the block out of the page. */
  render(block: Block, data: Data, R: Render): Markup | undefined;
}
/** Lets a kind name the type of its own data among others. */
export const kind = <Data>(made: BlockKind<Data>): BlockKind => made as BlockKind;

export const commonFields: readonly Field[] = [
  { key: 'heading', label: 'Heading', type: 'text', max: 140 },
  { key: 'intro', label: 'Introduction', type: 'longtext', max: 600 },
  {
    key: 'style',
    label: 'Background',
    type: 'select',
    options: [
      ['plain', 'Plain'],
      ['soft', 'Tinted band'],
    ],
  },
];

export const textOf = (block: Block | Item, field: string): string => String(block[field] ?? '').trim();
export const itemsOf = (block: Block, field: string): Item[] => {
  const items = block[field];
  return Array.isArray(items) ? items : [];
};
/** A whole number within its bounds; the usual one when there is none, or when it is 0. */
export const within = (value: unknown, low: number, high: number, usual: number): number =>
  Math.min(high, Math.max(low, Math.round(Number(value)) || usual));
export const dots = (...parts: readonly (string | false | undefined)[]): string => parts.filter(Boolean).join(' · ');

/** The section that stands around each block. `isTop` makes its heading the page's own. */
export function section(block: Block, content: Piece, isTop = false): Markup {
  const [heading, intro] = [textOf(block, 'heading'), textOf(block, 'intro')];
  const title = heading && (isTop ? html`<h1>${heading}</h1>` : html`<h2>${heading}</h2>`);
  const id = block.anchor && html` id="${block.anchor}"`;
  return html`<section${id} class="${block['style'] === 'soft' ? 'band soft' : 'band'}"><div class="wrap">${title}${intro && html`<p class="lead">${intro}</p>`}${content}</div></section>`;
}

/** A block without content: in the preview it says what to add, on the site it isn't there. */
export const nothing = (block: Block, { preview }: Render, note: string): Markup | undefined =>
  preview ? section(block, html`<p class="builder-note">${note}</p>`) : undefined;

/** A field without a name travels as a line of the message, under its label. */
export interface FormField {
  label: string;
  name?: 'name' | 'email' | 'phone' | 'message';
  type?: 'text' | 'email' | 'tel' | 'select' | 'textarea';
  half?: boolean;
  required?: boolean;
  autocomplete?: string;
  options?: readonly string[];
}
export const nameField: FormField = { label: 'Your name', name: 'name', half: true, required: true, autocomplete: 'name' };
export const emailField: FormField = { label: 'Email', name: 'email', type: 'email', half: true, required: true, autocomplete: 'email' };
export const phoneField: FormField = { label: 'Phone', name: 'phone', type: 'tel', half: true, autocomplete: 'tel' };
export const messageField: FormField = { label: 'Message', name: 'message', type: 'textarea' };
export const standardFields: readonly FormField[] = [nameField, emailField, phoneField, messageField];

/** The fields of a block that holds a form. */
export const formFields: readonly PlainField[] = [
  { key: 'button', label: 'Button', type: 'text', max: 40 },
  { key: 'thanks', label: 'Shown once it is sent', type: 'text', max: 200 },
];

function inputOf({ label, name, type = 'text', required, autocomplete, options = [] }: FormField): Markup {
  const called = name ? html`name="${name}"` : html`data-label="${label}"`;
  const more = html`${required && html` required`}${autocomplete && html` autocomplete="${autocomplete}"`}`;
  // As much as its lead keeps.
  if (type === 'textarea') return html`<textarea ${called}${more} rows="4" maxlength="1800"></textarea>`;
  if (type !== 'select') return html`<input type="${type}" ${called}${more}>`;
  return html`<select ${called}${more}><option value="">Choose…</option>${options.map((option) => html`<option>${option}</option>`)}</select>`;
}

/** Two half fields that follow one another share a row. */
function rowsOf(fields: readonly FormField[]): FormField[][] {
  const rows: FormField[][] = [];
  for (const field of fields) {
    const row = rows.at(-1);
    if (field.half && row?.length === 1 && row[0]!.half) row.push(field);
    else rows.push([field]);
  }
  return rows;
}

/** How to reach the site's owner where no form can be sent. */
function reachUs({ site: { contact } }: Render): Markup | undefined {
  const ways = [contact.email && html`<a href="mailto:${contact.email}">${contact.email}</a>`, contact.phone].filter(Boolean);
  return ways.length ? html`<p class="reach">Reach us at ${ways.map((way, at) => [at > 0 && ' · ', way])}.</p>` : undefined;
}

export function form(
  R: Render,
  block: Partial<Block>,
  formKind: FormKind,
  fields: readonly FormField[],
  options: { title?: string } = {},
): Markup | undefined {
  if (!R.formKey && !R.preview) return reachUs(R);
  const given = (field: string, usual: string): string => String(block[field] ?? '').trim() || usual;
  const rows = rowsOf(fields).map((row) => {
    const labels = row.map(
      (field) => html`<label><span>${field.label}${!field.required && html`<small> (optional)</small>`}</span>${inputOf(field)}</label>`,
    );
    return html`<div class="${row[0]!.half ? 'row halves' : 'row'}">${labels}</div>`;
  });
  const note =
    !R.formKey && html`<p class="builder-note">Preview: this form goes live once forms are turned on (Website → Publish → Forms).</p>`;
  return html`${note}<form data-zvform="${formKind}" data-title="${given('heading', options.title || 'Form')}" data-thanks="${given('thanks', 'Thanks! We will be in touch soon.')}" novalidate>${rows}<label class="hp" aria-hidden="true">Leave this empty<input name="hp" tabindex="-1" autocomplete="off"></label><button type="submit">${given('button', 'Send')}</button><p class="status" role="status"></p></form>`;
}
