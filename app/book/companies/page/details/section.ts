import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { registerSection } from '#core/page/sections.ts';
import { companyDealRatings, companyRelationship } from '#outreach/engagement/shared/relationship-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';
import { companyFamily, type Kin } from '../../shared/company-core.ts';
import { showSitePreview } from '../site-preview.ts';
import { _coFieldsCandidates, _coFieldsManageSave } from './choice.ts';
import { _coDetailsSave, companyForm } from './form.ts';
import { companyView } from './view.ts';
import { splitSides } from '../split-sides.ts';
import { convertToPartner } from '../convert.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    family?: { parent?: Kin; divisions: Kin[] };
  }
}

const section = 'company_details';

async function show(kind?: 'fields' | 'choice'): Promise<void> {
  if (kind) on._cardEditExpand([section], kind);
  else on._cardEditShrink([section, 'life_details']);
  await on._entityDetailRefresh();
}

/** What can be done with the card, beside the editing of its fields. */
export function _coDetailsMenu(button: Element): void {
  const { id = '', record } = on._entityDetailState ?? {};
  const name = String(record?.['companyName'] ?? record?.['name'] ?? '');
  const site = normalizeUrl(firstText(record ?? {}, 'companyUrl', 'url'));
  openMenu(
    button,
    [
      { label: 'Choose the fields shown', icon: 'eye', run: () => show('choice') },
      { label: 'Show/hide fields on this company', icon: 'eye', run: () => on.toggleHideFields('company') },
      { label: 'Arrange this card', icon: 'palette', run: () => on._clOpen('company') },
      { label: '30,000ft View', icon: 'layers', run: () => on._accountSummaryModal(id, name) },
      ...(site ? [{ label: 'Preview the website', icon: 'globe', run: () => showSitePreview(site) } as const] : []),
      { label: 'New contact', icon: 'useradd', run: () => on._coAddContact() },
      { label: 'New opportunity', icon: 'dollar', run: () => on.addNewCompanyOpp() },
      'line',
      { label: 'Set the parent company', icon: 'up', run: () => on._coOrgPick('parent', id, name) },
      ...(record?.['parentCompanyId']
        ? [{ label: 'Take it out of its parent company', icon: 'down', run: () => on._coOrgLink('parent', id, '') } as const]
        : []),
      { label: 'Add a division or brand', icon: 'plus', run: () => on._coOrgPick('division', id, name) },
      'line',
      { label: 'Move it to the life side', icon: 'heart', run: () => on._zvMoveEntitySide('company', id, 'life') },
      { label: 'Which side it lives on…', icon: 'move', run: () => on._spacePick(button, id) },
      { label: 'Split its work and life mail', icon: 'columns', run: () => splitSides(id, name) },
      { label: 'Make it a partner', icon: 'link', run: () => convertToPartner(id, name) },
      { label: 'Delete this company', icon: 'trash', danger: true, run: () => on._etDeleteOpen() },
    ],
    'Details',
  );
}

registerSection({
  type: section,
  label: 'Details',
  desc: 'The fields of the company, its team and its group',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 6 },
  fits: ['company'],
  tables: ['contact', 'activity', 'opportunity'],
  async loadEntity({ type, id, record }) {
    if (type !== 'company') return {};
    const account = { companyId: firstText(record, 'companyId', 'id') || id, name: firstText(record, 'companyName', 'name') };
    const [rel, deals, family] = await Promise.all([
      ask(companyRelationship, account),
      ask(companyDealRatings, account),
      ask(companyFamily, { id }),
      on._cardDesignsLoad(),
    ]);
    return { rel: rel.ok ? rel : null, deals: deals.ok ? deals : null, ...(family.ok && { family }) };
  },
  headerActions: (context) =>
    (!on._isMirror(context) && iconButton({ label: 'More', icon: 'more', small: true, press: call('_coDetailsMenu', element) })) || '',
  editFields: () => show(on._cardEditing(section) ? undefined : 'fields'),
  saveFields: () =>
    ({ choice: _coFieldsManageSave, hide: on.saveCompanyHiddenFields, fields: _coDetailsSave })[on._cardEditing(section) ?? 'fields'](),
  renderEntity(context) {
    const editing = on._cardEditing(section);
    if (editing === 'choice') return on._cardChoiceList('company', _coFieldsCandidates(context.record));
    return editing === 'fields' ? companyForm(context.record) : companyView(context);
  },
});
