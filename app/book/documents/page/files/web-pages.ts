/** The panel that puts web pages on the organization's shelf. */
import { ask } from '#core/page/ask.ts';
import { drawInto, say, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, icon, openDialog, radio, row, sectionHead } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import {
  addPages,
  listPages,
  lookAtPage,
  refreshPages,
  type AllRefreshed,
  type Looked,
  type Refreshed,
  type Unread,
  type WebMode,
} from '../../shared/web-resources.ts';
import { tell, whilePressed } from '../tell.ts';

const addLabel = 'Add to org resources';
const onZones = ' Zones that answer from it use the new text from now on.';
let found: Looked | undefined;
let isBusy = false;

const byId = <Kind extends HTMLElement = HTMLButtonElement>(id: string): Kind | null => document.querySelector<Kind>(`#${id}`);
const short = (url: string): string => url.replace(/^https?:\/\/(www\.)?|\/$/g, '');
export async function _zvWebResOpen(): Promise<void> {
  found = undefined;
  const look = button({ label: 'Look', small: true, kind: 'line', press: call('_zvWebResLook'), more: { id: 'zvWrLook' } });
  const dialog = openDialog({
    id: 'zvWr',
    title: 'Add a web page to the org shelf',
    width: 600,
    body: html`${field({ label: 'Address', end: look, more: { id: 'zvWrUrl', placeholder: 'example.com/pricing', autofocus: true } })}
      ${checkbox({ label: 'Also list the pages it links to', more: { id: 'zvWrLinks' } })}
      <p id="zvWrNote" class="says" role="status"></p><div id="zvWrFound"></div><div id="zvWrShelf"></div>`,
    actions: [
      button({ label: 'Close', press: call('_dialogClose', element) }),
      button({ label: addLabel, kind: 'primary', disabled: true, press: call('_zvWebResAdd'), more: { id: 'zvWrAdd' } }),
    ],
  });
  const address = dialog.querySelector('input')!;
  address.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter') return;
    press.preventDefault();
    void _zvWebResLook();
  });
  // Add takes the page that was found: another address needs another look.
  address.addEventListener('input', () => found && !isBusy && setFound(undefined, ''));
  // The panel was closed meanwhile, and opened again.
  if (isBusy) say('zvWrNote', 'The pages from before are still being read.');
  setBusy(isBusy);
  await shelf();
}

/** Add is there only for a page that was found. */
function setBusy(now: boolean): void {
  isBusy = now;
  byId('zvWrLook')?.toggleAttribute('disabled', now);
  byId('zvWrAdd')?.toggleAttribute('disabled', now || !found);
}

/** One request at a time. */
async function alone<Answer>(control: HTMLButtonElement | null, work: () => Promise<Answer>): Promise<Answer | undefined> {
  if (isBusy || !control) return undefined;
  setBusy(true);
  const answer = await whilePressed(control, 'Reading...', work());
  setBusy(false);
  say('zvWrNote', '');
  return answer;
}

function setFound(looked: Looked | undefined, shown: Html | ''): void {
  found = looked;
  drawInto('zvWrFound', shown);
  byId('zvWrAdd')?.toggleAttribute('disabled', !looked);
}

function foundHtml({ page, links, more, maxPages, perDoc }: Looked): Html {
  const ticks = links.map(({ url, title, blocked, have }) =>
    checkbox({
      label: `${title || short(url)}${blocked ? ' (the site asks not to read it)' : have ? ' (on the shelf)' : ''}`,
      value: url,
      name: 'zvWrLink',
      disabled: blocked,
      more: { title: url },
    }),
  );
  return html`<div class="file-choices">${row({ mark: icon('globe'), title: page.title, detail: `${short(page.url)} · ${page.chars.toLocaleString()} characters${page.have ? ' · on the shelf already' : ''}` })}</div>
    ${
      links.length > 0 &&
      html`${sectionHead({ title: 'Pages it links to', count: links.length + more })}
      <div class="web-links">${ticks}</div>
      <p class="hint">Up to ${maxPages} at a time.${more > 0 && ` ${more} more are not listed.`} A zone answers from the first ${perDoc.toLocaleString()} characters of each resource.</p>
      ${radio({ label: 'One resource for each page', name: 'zvWrMode', value: 'each', checked: true })}${radio({ label: 'All in one resource', name: 'zvWrMode', value: 'one' })}`
    }`;
}

function failedHtml(failed: readonly Unread[] = []): Html | '' {
  if (!failed.length) return '';
  const title = `${failed.length} ${failed.length === 1 ? 'page was' : 'pages were'} not filed`;
  return html`<div class="web-failed" role="alert"><h3 class="strong">${title}</h3>${failed.map(({ url, error }) => html`<p>${short(url)} <span class="muted">${error}</span></p>`)}</div>`;
}

export async function _zvWebResLook(): Promise<void> {
  const [url, panel] = [typed('zvWrUrl'), byId('zvWr')];
  if (isBusy) return;
  if (!url) return say('zvWrNote', 'Paste a web address first.', 'late');
  say('zvWrNote', '');
  setFound(undefined, '');
  const answer = await alone(byId('zvWrLook'), () =>
    ask(lookAtPage, { url, links: byId<HTMLInputElement>('zvWrLinks')?.checked ?? false }),
  );
  if (!answer || !panel?.isConnected || typed('zvWrUrl') !== url) return;
  if (answer.ok) setFound(answer, foundHtml(answer));
  else say('zvWrNote', answer.error || 'That page could not be read.', 'late');
}

export async function _zvWebResAdd(): Promise<void> {
  const [url, form] = [found?.page.url, byId('zvWr')?.querySelector('form')];
  if (!url || !form || isBusy) return;
  const [chosen, address] = [new FormData(form), typed('zvWrUrl')];
  const pages = chosen.getAll('zvWrLink').map(String);
  if (pages.length > found!.maxPages) return say('zvWrNote', `Tick at most ${found!.maxPages} pages at a time.`, 'late');
  say('zvWrNote', pages.length ? `Reading ${pages.length + 1} pages. This can take a minute.` : 'Reading the page.');
  const answer = await alone(byId('zvWrAdd'), () => ask(addPages, { url, pages, mode: (chosen.get('zvWrMode') ?? 'each') as WebMode }));
  if (!answer) return;
  if (!answer.ok) {
    form.querySelector('.web-failed')?.remove();
    byId('zvWrFound')?.insertAdjacentHTML('beforeend', html`${failedHtml((answer as { failed?: Unread[] }).failed)}`.text);
    return say('zvWrNote', answer.error || 'Nothing could be filed.', 'late');
  }
  const fresh = answer.added.filter(({ isNew }) => isNew).length;
  const again = answer.added.length - fresh;
  const message = `${[fresh && `${counted(fresh, 'resource')} added`, again && `${again} already on the shelf read again`].filter(Boolean).join(', ')}.`;
  const it = answer.added.length > 1 ? 'them' : 'it';
  tell.done('Org resources', `${message} Tick ${it} under Ask the zone on any zone that should answer from ${it}.`);
  // The next one may have been pasted meanwhile.
  if (typed('zvWrUrl') === address) form.reset();
  setFound(undefined, failedHtml(answer.failed));
  say('zvWrNote', message, 'ok');
  await Promise.all([shelf(), on._zvFilesReload()]);
}

async function shelf(): Promise<void> {
  const answer = await ask(listPages, {});
  if (!answer.ok) return say('zvWrNote', answer.error, 'late');
  const refresh = (label: string, id: string): Html =>
    button({
      label,
      small: true,
      press: call('_zvWebResRefresh', id, element),
      more: { title: 'Read the address again. The file changes only if the page did.' },
    });
  const rows = answer.docs.map(({ id, filename, url, pages, chars, readAt, checkedAt }) => {
    const [read, checked] = [_cfDayOf(readAt), _cfDayOf(checkedAt)];
    const detail = `${short(url)}${pages > 1 ? ` and ${pages - 1} more` : ''} · ${chars.toLocaleString()} characters · text from ${read}${checked && checked !== read ? ` · checked ${checked}` : ''}`;
    return row({ title: filename.replace(/\.md$/, ''), detail, actions: refresh('Refresh', id), more: { title: url } });
  });
  const head = sectionHead({
    title: `Web pages on the org shelf (${rows.length})`,
    actions: rows.length > 1 ? refresh('Refresh all', '') : [],
  });
  drawInto('zvWrShelf', rows.length ? html`<div class="file-choices">${head}${rows}</div>` : '');
}

function tellRefreshed(answer: Refreshed | AllRefreshed): void {
  if ('same' in answer) {
    const { changed, same, failed } = answer;
    const message = `${changed} updated, ${same} unchanged${failed ? `, ${failed} could not be read and were left as they were` : ''}.${changed ? onZones : ''}`;
    (failed ? tell.info : tell.done)('Refresh from source', message);
  } else if (answer.changed)
    tell.done('Updated from the page', `${answer.was.toLocaleString()} to ${answer.chars.toLocaleString()} characters.${onZones}`);
  else tell.info('No change', 'The page reads the same as the copy on the shelf.');
}

/** An empty id refreshes all. */
export async function _zvWebResRefresh(id: string, control: HTMLButtonElement): Promise<void> {
  const answer = await alone(control, () => ask(refreshPages, id ? { id } : { all: true }));
  if (!answer) return;
  if (!answer.ok && !id) return tell.failed('Refresh from source', answer.error || 'That did not work.');
  if (!answer.ok)
    return tell.failed(
      'Not refreshed',
      answer.error + (answer.error.includes('left as it was') ? '' : ' The resource was left as it was.'),
    );
  tellRefreshed(answer);
  await Promise.all([shelf(), answer.changed && on._zvFilesReload()]);
}
