import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { loadCoreDesigns } from '../band/design.ts';
import { loadTypeDefinitions } from '../type-definitions.ts';
import { _cardCoreRows } from './core-rows.ts';
import './details.css';
import { dealForm, toggleOppDetailEdit } from './deal-form.ts';
import { toggleForm } from './edit.ts';
import { _edtDetailsForm } from './form.ts';
import { designButton, detailsActions } from './head-actions.ts';
import { _edtDetailsSave } from './save.ts';
import { detailsView } from './view.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    entityDef?: TypeDefinition | null;
  }
}

/** The title of the details card of the record that was drawn last. */
export let _edtTitle = 'Details';

registerSection({
  type: 'entity_details',
  label: 'Details',
  desc: 'The fields of the record',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 6 },
  async loadEntity({ type }) {
    await Promise.all([loadTypeDefinitions(), loadCoreDesigns()]);
    const entityDef = on._edtDef(type) ?? null;
    on._edtDefByType[type] = entityDef;
    _edtTitle = [entityDef?.labelSingular || entityDef?.label, 'Details'].filter(Boolean).join(' ');
    return { entityDef };
  },
  headerActions: (context) => (context.mode === 'room' || on._isMirror(context) ? '' : detailsActions(context)),
  editFields: toggleForm,
  saveFields: () => _edtDetailsSave(),
  renderEntity: (context) => (on._cardEditing('entity_details') ? _edtDetailsForm(context) : detailsView(context)),
});

registerSection({
  type: 'opportunity_details',
  label: 'Opportunity Details',
  labelEntity: 'Details',
  desc: 'Core opportunity fields + edit',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 6 },
  fits: ['opportunity'],
  headerActions: (context) =>
    context.mode === 'room' || on._isMirror(context)
      ? ''
      : on._oppDetailsActions(
          context.record,
          designButton('opportunity', 'Arrange this card — fields up with the stats, sections, widths (applies to all deals)'),
        ),
  editFields: () => toggleOppDetailEdit(!on._cardEditing('opportunity_details')),
  saveFields: () => _edtDetailsSave('opportunity_details'),
  renderEntity(context) {
    if (on._cardEditing('opportunity_details')) return dealForm(context);
    return html`${on._oppAnalysisCard(context.record)}<dl class="facts">${_cardCoreRows(context)}</dl>${on._zvCoreDesign(context.type, context.record)?.body}`;
  },
});
