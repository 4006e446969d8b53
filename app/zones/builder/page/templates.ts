// Layouts that one zone was given and another can take.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, select } from '#core/page/kit.ts';
import { _zvAskP, showConfirm } from '#core/page/questions.ts';
import { _roomBlocksFromLegacy } from '../shared/blocks.ts';
import { cardOfTexts, deleteTemplate, laidOver, listTemplates, reusable, saveTemplate, type ZoneTemplate } from '../shared/templates.ts';
import { _roomBlocks, byId, holdBlocks, tell } from './state.ts';

export let _roomTpls: ZoneTemplate[] = [];
const none = { value: '', label: 'Apply a template…' };
const choice = (): HTMLSelectElement | null => byId<HTMLSelectElement>('roomTplSel');
const named = (id: string | undefined): ZoneTemplate | undefined => _roomTpls.find((one) => one.id === id);

export function templateRow(): Html {
  return html`<div id="rbTplRow" class="rb-choices">${select({ label: 'Template', bare: true, choices: [none], change: call('_roomTplApply', element), more: { id: 'roomTplSel' } })}
    ${button({ label: 'Save as a template', small: true, press: call('_roomTplSave') })}
    ${button({ label: 'Delete template', small: true, press: call('_roomTplDelete') })}</div>`;
}

/** The page of a home buyer's household has one template, which all new ones begin with. */
export function buyerTemplateRow(): Html {
  return html`<div class="rb-choices">${button({ label: 'Start new ones like this', small: true, press: call('_bzTemplateSave') })}<span id="rbTplNote" class="sm muted" role="status"></span></div>`;
}

export async function _roomTplLoad(): Promise<void> {
  if (!choice()) return;
  const answer = await ask(listTemplates, {});
  const list = choice();
  if (!answer.ok || !list) return;
  _roomTpls = answer.templates;
  const before = list.value;
  list.replaceChildren(
    ...[none, ..._roomTpls.map(({ id, name }) => ({ value: id, label: name }))].map((one) => new Option(one.label, one.value)),
  );
  list.value = named(before) ? before : '';
}

/** `asked` says that the user has agreed already. */
export async function _roomTplApply(list: HTMLSelectElement, asked: boolean = false): Promise<boolean> {
  const template = named(list.value);
  if (!template) return false;
  const lines = [
    'Every page block is replaced with the template’s.',
    'People, links, password, branding, and the prospect’s Q&A are untouched. Nothing publishes until you hit Publish.',
  ];
  if (!asked && !(await showConfirm(`Apply “${template.name}”?`, lines, 'Apply'))) {
    list.value = '';
    return false;
  }
  const { blocks = [], goalLabel, overview = '', tasks = [], sections = [], cards = [] } = template.content;
  const goal = byId('roomGoalLabel');
  if (goal && goalLabel !== undefined) goal.value = goalLabel;
  const older = { overview, tasks: tasks.map((label) => ({ label })), sections, cards: cards.map(cardOfTexts) };
  holdBlocks(laidOver(_roomBlocks, blocks.length ? blocks : _roomBlocksFromLegacy(older)));
  on._rbRender();
  tell('success', 'Template applied', 'Review, personalize, publish.');
  return true;
}

export async function _roomTplSave(): Promise<void> {
  const blocks = reusable(_roomBlocks);
  if (!blocks.length) return tell('error', 'Template', 'There is nothing in this zone that another customer could be shown.');
  const hint = 'It keeps the layout and your own texts. Calls, mail and data of this account stay out.';
  const name = (await _zvAskP('Name of the template', named(choice()?.value)?.name, { ok: 'Save', hint, required: true }))?.trim();
  if (!name) return;
  const same = _roomTpls.some((one) => one.name.toLowerCase() === name.toLowerCase());
  if (same && !(await showConfirm(`Replace “${name}”?`, ['Rooms built from it are unaffected.'], 'Replace'))) return;
  const answer = await ask(saveTemplate, { name, content: { blocks, goalLabel: byId('roomGoalLabel')?.value ?? '' } });
  if (!answer.ok) return tell('error', 'The template was not saved', answer.error);
  await _roomTplLoad();
  tell('success', 'Template saved', `“${name}” is offered in every zone.`);
}

export async function _roomTplDelete(): Promise<void> {
  const id = choice()?.value;
  if (!id) return tell('error', 'Template', 'Pick a template in the dropdown first.');
  const template = named(id);
  const lines = ['This only deletes the template — rooms built from it are unaffected.'];
  if (!template || !(await showConfirm(`Delete template “${template.name}”?`, lines, 'Delete'))) return;
  await ask(deleteTemplate, { id });
  await _roomTplLoad();
}
