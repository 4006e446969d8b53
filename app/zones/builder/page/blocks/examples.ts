// Customer examples. Each is tied to the account that it is about, which keeps its story for other zones.
import { ask } from '#core/page/ask.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, logoTile, row as listRow, select, textArea } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { counted } from '#core/shared/counted.ts';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import { caseCta as _rbCaseCtaLabel } from '#zones/reader-page/shared/links.ts';
import { exampleCover, listExamples, repairExamples, saveExample, type Story } from '../../shared/examples.ts';
import { editors } from '../kinds.ts';
import { _rbFind, byId, editBlock, tell } from '../state.ts';
import { toggleFloat } from '../toggle-float.ts';
import { _rbPickFile, _rbShrinkImage } from './pictures.ts';

export { _rbCaseCtaLabel };

type CaseRow = BlockRow & Partial<Story> & { companyId?: string };
const storyAfterMs = 900;
const fieldsOf = { headline: '', blurb: '', url: '', image: '', cta: '' };
const rowAt = (id: string, at: number): CaseRow | undefined => _rbFind(id)?.rows?.[at] as CaseRow | undefined;
const addressId = (id: string, at: number): string => `rbCaseUrl_${id}_${at}`;

function storyOf(row: CaseRow): Story {
  return Object.fromEntries(Object.keys(fieldsOf).map((name) => [name, String(row[name] ?? '')])) as unknown as Story;
}

const waiting = new Map<string, ReturnType<typeof setTimeout>>();

/** Saves a linked row's story onto its account once the typing pauses. */
export function _rbCaseStorySave(id: string, at: number): void {
  const companyId = rowAt(id, at)?.companyId;
  if (!companyId) return;
  const key = `${id}:${at}`;
  clearTimeout(waiting.get(key));
  const save = (): void => {
    waiting.delete(key);
    const row = rowAt(id, at);
    if (row?.companyId === companyId) void ask(saveExample, { companyId, ...storyOf(row) });
  };
  waiting.set(key, setTimeout(save, storyAfterMs));
}

export function _rbCaseSet(id: string, at: number, name: string, typed: string): void {
  on._rbRow(id, at, name, typed);
  _rbCaseStorySave(id, at);
}

/** Fetches a cover from the row's address; a cover that is there stays unless `force` is set. */
export async function _rbCaseCover(id: string, at: number, force: boolean = false): Promise<string> {
  const row = rowAt(id, at);
  const address = row?.url?.trim() ?? '';
  if (!row || address.indexOf('.') < 1 || (row.image && !force)) return '';
  const mark = (isBusy: boolean): unknown => byId<HTMLElement>(addressId(id, at))?.classList.toggle('rb-ringed', isBusy);
  mark(true);
  const answer = await ask(exampleCover, { url: address });
  mark(false);
  const now = rowAt(id, at);
  if (now?.url?.trim() !== address) return '';
  const name = now.label || address;
  if (!answer.ok) tell('error', 'Could not read that page', answer.error);
  else if (!answer.image)
    on.showToast({
      kind: 'warn',
      title: `No picture for ${name}`,
      msg: answer.note || 'Pick a cover, or leave the lettermark.',
      duration: 9000,
    });
  if (!answer.ok || !answer.image) return '';
  now.image = answer.image;
  tell('success', answer.source === 'og' ? 'Cover taken from their page' : 'Snapshot of their site', name);
  _rbCaseStorySave(id, at);
  on._rbRender();
  return answer.image;
}

/** Finds or makes the account that a row is about; gives its id. */
export async function _rbCaseLink(id: string, at: number, quiet: boolean = false): Promise<string> {
  const row = rowAt(id, at);
  if (row?.companyId) return row.companyId;
  const name = row?.label?.trim();
  if (!row || !name) return '';
  const answer = await ask(saveExample, { ...storyOf(row), name, url: row.url?.trim() ?? '', markCustomer: true });
  if (!answer.ok || !answer.companyId) {
    if (!quiet) tell('error', `Could not save ${name} to the CRM`, answer.ok ? 'save failed' : answer.error);
    return '';
  }
  const now = rowAt(id, at);
  if (now?.label?.trim() !== name) return '';
  now.companyId = answer.companyId;
  const account = answer.name || name;
  if (!quiet && answer.created)
    tell('success', `Added ${account} to your CRM`, 'Marked a customer, story saved — pick them in any zone from now on.');
  else if (!quiet) tell('success', `Linked to ${account}`, 'Story saved onto the existing account.');
  on._rbRender();
  return answer.companyId;
}

/** The address was left: the row gets its account and its cover. */
export async function _rbCaseAddress(id: string, at: number): Promise<void> {
  await _rbCaseLink(id, at);
  await _rbCaseCover(id, at);
}

/** A name that is typed after the address. */
export async function _rbCaseNamed(id: string, at: number): Promise<void> {
  if (rowAt(id, at)?.url?.trim()) await _rbCaseLink(id, at);
}

export async function _rbCasePicture(id: string, at: number): Promise<void> {
  const file = await _rbPickFile();
  if (!file) return;
  const image = await _rbShrinkImage(file);
  const row = rowAt(id, at);
  if (!image) return tell('error', 'Could not read that file');
  if (!row) return;
  row.image = image;
  _rbCaseStorySave(id, at);
  on._rbRender();
}

export async function _rbCaseRepair(): Promise<void> {
  const failed = (error: string, otherwise: string): void => tell('error', 'Could not repair', error || otherwise);
  const found = await ask(repairExamples, { dry: true });
  if (!found.ok) return failed(found.error, 'check failed');
  if (!found.fixed.length) {
    const checked = `Checked ${counted(found.checked, 'customer-example account')} — none carries a wrong website.`;
    return tell('success', 'Nothing to repair', checked);
  }
  const lines = [
    ['These accounts were created from customer examples with a website that is not theirs:'],
    found.fixed.map(({ name, domain, why }) => `  • ${name} — ${domain} (${why})`),
    [
      'That is why your own people render under them. Clear the website on these? The accounts and their stories are kept — only the wrong URL is removed.',
    ],
  ].map((part) => part.join('\n'));
  if (!(await showConfirm('Repair these accounts?', lines, 'Clear the website'))) return;
  const answer = await ask(repairExamples, {});
  if (!answer.ok) return failed(answer.error, 'repair failed');
  tell('success', `Repaired ${counted(answer.fixed.length, 'account')}`, 'Reopen the inbox — your org should read correctly again.');
}

type Example = NonNullable<typeof listExamples.answer>['examples'][number];
let found: Example[] = [];

async function findExamples(q: string): Promise<Example[]> {
  const answer = await ask(listExamples, { q });
  return answer.ok ? answer.examples : [];
}
function showExamples(id: string, examples: Example[]): void {
  found = examples;
  const rows = examples.map(({ name, headline, image }, at) =>
    listRow({ title: name, detail: headline, mark: logoTile({ name, picture: image || undefined }), press: call('_rbCaseTake', id, at) }),
  );
  const list = byId<HTMLElement>('rbCaseHits');
  if (list) list.innerHTML = rows.length ? html`${rows}`.text : '<p class="hint">No saved story matches.</p>';
}
let pickingFor = '';
const search = typedSearch(150, findExamples, (examples) => showExamples(pickingFor, examples));

export async function _rbCasePick(id: string, pressed: HTMLElement): Promise<void> {
  pickingFor = id;
  const box = field({
    label: 'Find a customer',
    bare: true,
    input: call('_rbCaseFind', value),
    more: { placeholder: 'Find a customer', autofocus: true },
  });
  toggleFloat(pressed, 'rbCasePop', 'Your saved examples', html`<div class="rb-menu">${box}<div id="rbCaseHits"></div></div>`);
  showExamples(id, await findExamples(''));
}

export function _rbCaseFind(typed: string): void {
  search.search(typed);
}

/** Adds a saved story, in the place of a row that is still empty. */
export function _rbCaseTake(id: string, at: number): void {
  const picked = found[at];
  byId<HTMLElement>('rbCasePop')?.hidePopover();
  if (!picked) return;
  const { name, ...story } = picked;
  editBlock(id, (block) => {
    const kept = (block.rows ?? []).filter((row) => row.label || row.headline || row.url || row.image);
    block.rows = [...kept, { ...story, label: name }];
  });
}

function example(id: string, row: CaseRow, at: number): Html {
  const typed = (name: string): ReturnType<typeof call> => call('_rbCaseSet', id, at, name, value);
  const auto = `Automatic: ${_rbCaseCtaLabel({ url: row.url })}`;
  const labels = [
    { value: '', label: auto },
    { value: 'visit', label: 'Visit site →' },
    { value: 'story', label: 'Read the full story →' },
  ];
  const cover = html`<div class="rb-choices">${row.image && html`<img class="rb-cover" src="${row.image}" alt="" />`}
    ${button({ label: row.image ? 'Another picture…' : 'Pick a cover…', small: true, press: call('_rbCasePicture', id, at) })}
    ${row.url && button({ label: 'Take it from their page', small: true, press: call('_rbCaseCover', id, at, true) })}
    ${row.companyId && html`<span class="sm ok">On the account</span>`}</div>`;
  return html`<div class="rb-row"><div class="grow">${field({ label: 'Customer', value: row.label, input: typed('label'), change: call('_rbCaseNamed', id, at) })}
      ${field({ label: 'What happened', value: row.headline, input: typed('headline') })}
      ${textArea({ label: 'Detail', over: true, rows: 2, value: row.blurb, input: typed('blurb') })}
      ${field({ label: 'Address', value: row.url, input: typed('url'), change: call('_rbCaseAddress', id, at), more: { id: addressId(id, at), placeholder: 'The write-up, or their site' } })}
      ${select({ label: 'Link text', value: row.cta, choices: labels, change: typed('cta') })}${cover}</div>
    ${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_rbRowDel', id, at) })}</div>`;
}

editors.set('cases', {
  draw: ({ rows = [] }, id) => html`${rows.map((row, at) => example(id, row, at))}
    <div class="rb-choices">${button({ label: 'Add an example', icon: 'plus', small: true, press: call('_rbRowAdd', id, { label: '', ...fieldsOf }) })}
    ${button({ label: 'Pick a saved one…', small: true, press: call('_rbCasePick', id, element) })}<span class="grow"></span>
    ${button({ label: 'Check their websites', kind: 'quiet', small: true, press: call('_rbCaseRepair'), more: { title: 'Finds accounts made from examples that carry a website which is not theirs' } })}</div>`,
});
