import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { placeFields, placeForm } from './form.ts';
import { _zvSideChip } from './side.ts';

const section = 'life_details';

function toggleForm(): Promise<void> {
  const id = on._entityDetailState?.id ?? '';
  on._zvPlaceEditId = on._zvPlaceEditId === id ? '' : id;
  if (on._zvPlaceEditId) on._cardEditExpand([section]);
  else on._cardEditShrink([section]);
  return on._entityDetailRefresh();
}

function view({ record }: CardContext): Html {
  const known = placeFields.map(({ label, keys }) => [label, firstText(record, ...keys)] as const).filter(([, value]) => value);
  return html`<dl class="facts">${known.map(([label, value]) => html`<div><dt>${label}</dt><dd class="cut" title="${value}">${value}</dd></div>`)}</dl>`;
}

registerSection({
  type: section,
  label: 'Details',
  desc: 'What the place is called, and where it is',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 2 },
  fits: ['company'],
  only: 'life',
  headerActions: ({ id, record }) => _zvSideChip(id, record['space']),
  editFields: toggleForm,
  saveFields: () => on._zvPlaceEditSave(on._zvPlaceEditId),
  renderEntity: (context) => (on._cardEditing(section) ? placeForm(context.record) : view(context)),
});
