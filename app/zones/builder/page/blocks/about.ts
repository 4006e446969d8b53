// A card about one party, filled from the records.
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton, select } from '#core/page/kit.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { mine, readParty, theirs } from '../../shared/party.ts';
import { editors } from '../kinds.ts';
import { _rbFind, _roomState, editBlock, tell } from '../state.ts';
import { formatter } from './formatter.ts';
import { _rbPickFile, _rbShrinkImage } from './pictures.ts';

const filled = ['name', 'tagline', 'blurb', 'site', 'location', 'logo'] as const;
const logoWidth = 320;

/** The block's own fields beside those that readers see. */
interface AboutBlock extends Block {
  party?: string;
  /** The title that a fill wrote last, and the fields that were typed. */
  _autoTitle?: string;
  _typed?: string[];
}

function retitle(block: AboutBlock, party: string, name: string): void {
  if (block.title && block.title !== 'About us' && block.title !== block._autoTitle) return;
  block._autoTitle = party === mine && !name ? 'About us' : `About ${name}`;
  block.title = block._autoTitle;
}

/** With `onlyEmpty`, what stands in the block already stays. */
export async function _rbAboutFill(id: string, onlyEmpty: boolean = false): Promise<void> {
  const party = (_rbFind(id) as AboutBlock | undefined)?.party || mine;
  const answer = await ask(readParty, { party, entityType: _roomState.entityType || 'company', entityId: _roomState.companyId });
  const block = _rbFind(id) as AboutBlock | undefined;
  if (!answer.ok || !block || (block.party || mine) !== party) return;
  const told = filled.filter((name) => answer[name] && !(onlyEmpty && block[name]));
  for (const name of told) block[name] = answer[name];
  if (block._typed) block._typed = block._typed.filter((name) => !told.some((one) => one === name));
  if (answer.examples.length && !(onlyEmpty && block.examples?.length)) block.examples = answer.examples;
  retitle(block, party, answer.name);
  on._rbRender();
}

/** What the last party's records told goes with them; what was typed stays. */
export function _rbAboutWho(id: string, party: string): void {
  const block = _rbFind(id) as AboutBlock | undefined;
  if (!block) return;
  block.party = party;
  for (const name of filled) if (!block._typed?.includes(name)) block[name] = '';
  if (!block._typed?.includes('examples')) block.examples = [];
  void _rbAboutFill(id, true);
}

function typedIn(block: AboutBlock, name: string): void {
  if (!block._typed?.includes(name)) block._typed = [...(block._typed ?? []), name];
}

export function _rbAboutSet(id: string, name: (typeof filled)[number], typed: string): void {
  const block = _rbFind(id);
  if (!block) return;
  block[name] = typed;
  typedIn(block, name);
}

export async function _rbAboutLogo(id: string): Promise<void> {
  const file = await _rbPickFile();
  const logo = file && (await _rbShrinkImage(file, logoWidth));
  if (logo === '') tell('error', 'Could not read that file');
  if (logo) editBlock(id, (block) => _rbAboutSet(block.id ?? '', 'logo', logo));
}

export function _rbAboutExample(id: string, at: number, name: string, typed: string): void {
  const block = _rbFind(id);
  const row = block?.examples?.[at];
  if (!block || !row) return;
  row[name] = typed;
  typedIn(block, 'examples');
}

export function _rbAboutExamples(id: string, at: number = -1): void {
  editBlock(id, (block) => {
    const examples = block.examples ?? [];
    block.examples = at < 0 ? [...examples, { label: '', headline: '', url: '' }] : examples.toSpliced(at, 1);
    typedIn(block, 'examples');
  });
}

function parties(): { value: string; label: string }[] {
  const { pf } = _roomState;
  const partners = new Map(pf.partnerRoster.map(({ orgId, org }) => [orgId, org]));
  return [
    { value: mine, label: 'Us' },
    { value: theirs, label: pf.company?.name || 'The customer' },
    ...[...partners].map(([id, org]) => ({ value: id, label: org })),
  ];
}

function example(id: string, at: number, { label, headline, url }: NonNullable<Block['examples']>[number]): Html {
  const typed = (name: string, caption: string, held?: string): Html =>
    field({ label: caption, value: held, input: call('_rbAboutExample', id, at, name, value) });
  return html`<div class="rb-row"><div class="grow">${typed('label', 'Customer', label)}${typed('headline', 'What happened', headline)}${typed('url', 'Address', url)}</div>
    ${iconButton({ label: `Remove ${label || 'the example'}`, icon: 'close', small: true, press: call('_rbAboutExamples', id, at) })}</div>`;
}

editors.set('about', {
  added: ({ id = '' }) => void _rbAboutFill(id, true),
  draw: (block, id) => {
    const { blurb, logo = '', embed, embedHeight, examples = [] } = block;
    const line = (label: string, name: (typeof filled)[number], more: object = {}): Html =>
      field({ label, value: block[name], input: call('_rbAboutSet', id, name, value), ...more });
    const upload = html`${logo && html`<img class="rb-logo" src="${logo}" alt="" />`}${button({ label: 'Upload', small: true, press: call('_rbAboutLogo', id) })}`;
    return html`<div class="rb-choices">${select({ label: 'Who', value: String(block['party'] ?? mine), choices: parties(), change: call('_rbAboutWho', id, value) })}
        ${button({ label: 'Fill from the records', small: true, press: call('_rbAboutFill', id), more: { title: 'Takes the name, text, site and logo as they are on file now' } })}</div>
      ${line('Name', 'name')}${line('Tagline', 'tagline')}${formatter({ id, field: 'blurb', label: 'Text', text: blurb, rows: 5, input: call('_rbAboutSet', id, 'blurb', value) })}
      ${line('Website', 'site')}${line('Location', 'location')}${line('Logo', 'logo', { end: upload })}
      ${checkbox({ label: 'Show their website inside the card', checked: embed === true, change: call('_rbAboutEmbed', id, checked) })}
      ${embed === true && field({ label: 'Its height', type: 'number', value: embedHeight, input: call('_rbAboutHeight', id, value), more: { min: 200, max: 2000, step: 20 } })}
      ${examples.map((row, at) => example(id, at, row))}${button({ label: 'Add an example', icon: 'plus', small: true, press: call('_rbAboutExamples', id) })}`;
  },
});

export function _rbAboutEmbed(id: string, isOn: boolean): void {
  editBlock(id, (block) => (block.embed = isOn));
}

export function _rbAboutHeight(id: string, typed: string): void {
  const block = _rbFind(id);
  if (block && Number(typed) > 0) block.embedHeight = Number(typed);
}
