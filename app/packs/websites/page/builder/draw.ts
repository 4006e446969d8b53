import { rememberFocus } from '#core/page/focus-again.ts';
import { call, element, event, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, movers, pageHead, radio, row, partHead, select, tabs } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Block, Page, Post } from '../../shared/website.ts';
import { fonts, networks } from '../../shared/website.ts';
import { addressField, blockFields, longField, photoField, textField } from './fields.ts';
import { leadElsewhere, previewAddress, sizeFrame } from './frame.ts';
import { publishTab } from './publish-tab.ts';
import { byId, kindOf, mount, pageNow, S, type Tab } from './state.ts';

const tabNames: { readonly [tab in Tab]: string } = { pages: 'Pages', news: 'News', look: 'Look', publish: 'Publish' };

/** The press that moves an entry of a list up or down, or takes it out. */
type Mover = (by: -1 | 1 | 0) => ReturnType<typeof call>;
const entryTools = (list: 'wsPages' | 'wsBlocks', press: Mover, at: number, count: number, what: string): Html => html`
  ${movers({ list, what, at, count, press })}
  ${iconButton({ label: `Delete: ${what}`, icon: 'trash', small: true, disabled: list === 'wsPages' && count === 1, press: press(0) })}`;

const addressOf = ({ slug }: Page): string => (slug ? `/${slug}/` : 'Home page');

/** The names and addresses that stand beside the fields in which they are edited. */
function shownNames(): ReadonlyMap<string, string> {
  const { name = '', pages = [], posts = [] } = S.site ?? {};
  const titles = [...pages, ...posts].map(({ id, title }) => [id, title || 'Untitled'] as const);
  return new Map([['site', name || 'Website'], ...titles, ...pages.map((page) => [`${page.id}/`, addressOf(page)] as const)]);
}
const nameOf = (key: string): Html => html`<span class="cut" data-names="${key}">${shownNames().get(key)}</span>`;

/** Follows what was typed, without a new drawing: that would take a press in progress away. */
export function drawNames(): void {
  const names = shownNames();
  for (const place of mount()?.querySelectorAll<HTMLElement>('[data-names]') ?? []) {
    const name = names.get(place.dataset['names'] ?? '');
    if (name && place.textContent !== name) place.textContent = name;
  }
  const { id, name } = S.site ?? { id: '', name: '' };
  const listed = S.sites.find((site) => site.id === id);
  const choice = mount()?.querySelector(`.head option[value="${CSS.escape(id)}"]`);
  if (listed) listed.name = name;
  if (choice) choice.textContent = name || 'Untitled';
}

/** The choice of a new site, while there is none. */
function startScreen(): Html {
  const [first] = S.cat?.starters ?? [];
  const back = S.sites.find(({ id }) => id === S.before) ?? S.sites[0];
  return html`${pageHead({ title: 'Website' })}
    <div class="ws-start">
      <p class="lead">A website for your business: it shows what you keep here, and what people send from it comes back as leads.</p>
      ${(S.cat?.starters ?? []).map(
        ({ kind, label, desc }) =>
          html`<div class="ws-starter">${radio({ name: 'wsStarter', value: kind, label, checked: kind === first?.kind })}<small>${desc}</small></div>`,
      )}
      ${field({ label: 'Its name', over: true, more: { id: 'wsNewName', placeholder: 'The name people know you by' } })}
      <div class="row">
        ${button({ label: 'Make my site', kind: 'primary', press: call('_wsCreate', element) })}
        ${back && button({ label: 'Cancel', press: call('_wsSite', back.id) })}
      </div>
    </div>`;
}

export function addBlockHtml(): Html {
  if (!S.adding) return button({ label: '+ Add a block', kind: 'line', press: call('_wsAdding', true) });
  const offered = S.cat?.blocks.filter(({ available }) => available) ?? [];
  const groups = (S.cat?.groups ?? []).map((group) => ({ group, kinds: offered.filter((entry) => entry.group === group) }));
  return html`<section class="ws-add">
    ${partHead({ title: 'Add a block', actions: button({ label: 'Close', small: true, press: call('_wsAdding', false) }) })}
    ${groups.map(
      ({ group, kinds }) =>
        kinds.length > 0 &&
        html`<h3>${group}</h3>${kinds.map(({ kind, label, desc }) => row({ title: html`<b>${label}</b>`, detail: desc, press: call('_wsAdd', kind) }))}`,
    )}
  </section>`;
}

function blockRow(block: Block, at: number, { blocks }: Page): Html {
  const kind = kindOf(block.kind);
  const isOpen = S.open === block.id;
  const move: Mover = (by) => call('_wsMoveBlock', block.id, by);
  return html`<div class="${isOpen ? 'ws-block open' : 'ws-block'}">
    ${row({
      title: kind?.label ?? block.kind,
      detail: String(block['heading'] ?? '') || kind?.desc,
      press: call('_wsOpen', isOpen ? '' : block.id),
      open: isOpen,
      actions: entryTools('wsBlocks', move, at, blocks.length, kind?.label ?? block.kind),
    })}
    ${isOpen && html`<div class="ws-fields">${kind?.hint && html`<p class="hint">${kind.hint}</p>`}${blockFields(block, kind?.fields ?? [])}</div>`}
  </div>`;
}

function pagesTab(): Html {
  const page = pageNow();
  const pages = S.site?.pages ?? [];
  const at = pages.findIndex(({ id }) => id === S.pageId);
  const list = pages.map(({ id }) =>
    row({
      title: id === S.pageId ? html`<b>${nameOf(id)}</b>` : nameOf(id),
      detail: nameOf(`${id}/`),
      press: call('_wsPage', id),
      more: { 'aria-current': id === S.pageId ? 'page' : undefined },
    }),
  );
  return html`${list}
    <form class="row ws-new" onsubmit="${call('_wsAddPage', event)}">
      ${field({ label: 'A new page', bare: true, value: S.newPage, input: call('_wsNewPage', value), more: { id: 'wsNewPage', placeholder: 'Title of a new page' } })}
      ${button({ label: 'Add page', small: true, more: { type: 'submit' } })}
    </form>
    ${
      page &&
      html`${partHead({ title: nameOf(page.id), actions: entryTools('wsPages', (by) => call('_wsMovePage', page.id, by), at, pages.length, page.title || 'Untitled') })}
      <div class="ws-fields">
        ${field({ label: 'Title', value: page.title, over: true, full: true, input: call('_wsPageSet', 'title', value), more: { maxlength: 120 } })}
        ${at > 0 && field({ label: 'Address', value: page.slug, over: true, full: true, change: call('_wsPageSet', 'slug', value) })}
        ${field({ label: 'For search results', value: page.description, over: true, full: true, input: call('_wsPageSet', 'description', value), more: { maxlength: 300 } })}
        ${select({
          label: 'In the site’s menu',
          value: page.nav ? 'yes' : 'no',
          over: true,
          full: true,
          choices: [
            { value: 'yes', label: 'Yes' },
            { value: 'no', label: 'No' },
          ],
          change: call('_wsPageSet', 'nav', value),
        })}
      </div>
      ${page.blocks.map((block, place) => blockRow(block, place, page))}
      <div class="ws-more">${addBlockHtml()}</div>`
    }`;
}

function postRow(post: Post): Html {
  const { id, date, published } = post;
  const isOpen = S.postId === id;
  const at = (key: keyof Post): string => `post|${id}|${key}`;
  return html`<div class="${isOpen ? 'ws-block open' : 'ws-block'}">
    ${row({
      title: nameOf(id),
      detail: published ? 'On the site' : 'Draft',
      detailFigure: nearDay(date),
      press: call('_wsPost', isOpen ? '' : id),
      actions: iconButton({ label: 'Delete post', icon: 'trash', small: true, press: call('_wsDropPost', id) }),
    })}
    ${
      isOpen &&
      html`<div class="ws-fields">
      ${textField('Title', at('title'), { maxlength: 160 })}${textField('Day', at('date'), {}, 'date')}${longField('In a sentence or two', at('summary'), 2, 400)}
      ${photoField('Photo', at('image'))}${longField('Text', at('body'), 12, 40_000)}
      ${select({
        label: 'On the site',
        value: published ? 'yes' : 'no',
        over: true,
        full: true,
        choices: [
          { value: 'yes', label: 'Yes' },
          { value: 'no', label: 'Not yet' },
        ],
        change: call('_wsPublished', id, value),
      })}
    </div>`
    }
  </div>`;
}

function newsTab(): Html {
  const posts = (S.site?.posts ?? []).toSorted((a, b) => b.date.localeCompare(a.date));
  const add = button({ label: 'Write a post', icon: 'plus', small: true, press: call('_wsAddPost') });
  return html`${partHead({ title: 'News', count: posts.length, actions: add })}
    ${posts.length ? posts.map(postRow) : empty({ text: 'No news yet. A page with the block “News” shows what you write here.' })}`;
}

function lookTab(): Html {
  const { theme } = S.site!;
  return html`${partHead({ title: 'Look' })}
    <div class="ws-fields">
      ${textField('Color', 'site|theme.accent', {}, 'color')}
      ${select({ label: 'Type', value: theme.font, over: true, full: true, choices: Object.entries(fonts).map(([key, label]) => ({ value: key, label })), change: call('_wsSet', 'site|theme.font', value) })}
    </div>
    ${partHead({ title: 'Who it is' })}
    <div class="ws-fields">
      ${textField('Name', 'site|name', { maxlength: 120 })}${textField('One line about it', 'site|tagline', { maxlength: 200 })}
    </div>
    ${partHead({ title: 'Contact' })}
    <div class="ws-fields">
      ${textField('Email', 'site|contact.email', {}, 'email')}${textField('Phone', 'site|contact.phone', {}, 'tel')}${textField('Address', 'site|contact.address')}
    </div>
    ${partHead({ title: 'Elsewhere' })}
    <div class="ws-fields">${Object.entries(networks).map(([key, label]) => addressField(label, `site|social.${key}`))}</div>`;
}

const drawTab: { readonly [tab in Tab]: () => Html } = { pages: pagesTab, news: newsTab, look: lookTab, publish: publishTab };

/** Draws the left pane for the tab that is open. */
export function drawLeft(): void {
  const left = byId('wsLeft');
  if (!left || !S.site) return;
  const focusAgain = rememberFocus();
  left.innerHTML = drawTab[S.tab]().text;
  focusAgain(left);
}

function builderHead(): Html {
  const { site, sites, view } = S;
  const isLive = Boolean(site?.publish.lastAt);
  const view_ = (key: typeof view, label: string, icon: 'monitor' | 'phonedevice'): Html =>
    iconButton({ label, icon, on: view === key, press: call('_wsView', key) });
  return html`${pageHead({
    title: html`${nameOf('site')} <small class="muted"><span id="wsSaved" role="status"></span> <span id="wsChanges"></span></small>`,
    actions: html`
        ${sites.length > 1 && select({ label: 'Site', bare: true, value: site?.id, choices: sites.map(({ id, name }) => ({ value: id, label: name || 'Untitled' })), change: call('_wsSite', value) })}
        ${view_('desktop', 'As on a computer', 'monitor')}${view_('phone', 'As on a phone', 'phonedevice')}
        ${button({ label: isLive ? 'Publish changes' : 'Put it online', kind: 'primary', press: call('_wsWizard', isLive ? 'update' : 'launch') })}`,
  })}
    ${tabs({ label: 'Parts of the site', on: S.tab, tabs: Object.entries(tabNames).map(([key, label]) => ({ key, label })), press: (key) => call('_wsTab', key as Tab) })}`;
}

const sized = new ResizeObserver(sizeFrame);
/** The site whose builder was drawn last. */
let drawn: string | undefined;

/** Draws the page: the start while there is no site, else the builder. The walkthrough draws itself in its place. */
export function render(): void {
  const place = mount();
  if (!place || S.wiz) return;
  sized.disconnect();
  const focusAgain = rememberFocus();
  // Whether it is saved and live is as true on another tab.
  const marks = ['wsSaved', 'wsChanges'].map((id) => [id, (drawn === S.site?.id && byId(id)?.innerHTML) || ''] as const);
  drawn = S.site?.id;
  place.innerHTML = S.site
    ? html`${builderHead()}
        <div class="ws-builder">
          <div id="wsLeft"></div>
          <div id="wsFrameBox"><iframe id="wsFrame" title="Preview of the site" src="${previewAddress()}"></iframe></div>
        </div>`.text
    : startScreen().text;
  for (const [id, mark] of marks) byId(id)?.insertAdjacentHTML('beforeend', mark);
  drawLeft();
  focusAgain(place);
  const [box, frame] = [byId('wsFrameBox'), byId<HTMLIFrameElement>('wsFrame')];
  if (box) sized.observe(box);
  frame?.addEventListener('load', () => leadElsewhere(frame));
  sizeFrame();
}
