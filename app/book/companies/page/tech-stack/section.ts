import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { _splitTech, oldTechText, techStackOf } from '../../shared/tech-stack.ts';
import { _techSave, techForm } from './form.ts';

export const section = 'tech_stack';

function toggleForm(): Promise<void> {
  if (on._cardEditing(section)) on._cardEditShrink([section]);
  else on._cardEditExpand([section]);
  return on._entityDetailRefresh();
}

export function _techToggle(): Promise<void> {
  return toggleForm();
}

function used([category, text]: [string, string]): Html {
  return html`<div><dt title="${category}">${category}</dt><dd title="${text}">${text}</dd></div>`;
}

function view(context: CardContext): Html {
  const rows = Object.entries(techStackOf(context.record));
  const chips = rows.length ? [] : _splitTech(oldTechText(context.record));
  const isReadOnly = context.mode === 'room' || on._isMirror(context);
  if (rows.length) return html`<dl class="facts tech">${rows.map(used)}</dl>`;
  if (chips.length) return html`<ul class="tags">${chips.map((name) => html`<li>${name}</li>`)}</ul>`;
  const add = !isReadOnly && { action: button({ label: '+ Add tech stack', small: true, press: call('_techToggle') }) };
  return empty({ text: 'No tech stack recorded.', ...add });
}

registerSection({
  type: section,
  label: 'Tech stack',
  desc: 'What the account uses, by category',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  fits: ['company'],
  headerActions(context) {
    const isEmpty = !Object.keys(techStackOf(context.record)).length && !oldTechText(context.record);
    return isEmpty || context.mode === 'room' || on._isMirror(context)
      ? ''
      : button({ label: 'Edit', small: true, press: call('_techToggle') });
  },
  editFields: toggleForm,
  saveFields: _techSave,
  renderEntity: (context) => (on._cardEditing(section) && !on._isMirror(context) ? techForm(context.record) : view(context)),
  renderRoom: view,
});
