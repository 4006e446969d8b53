import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { contactRelationship, type ContactRelationship } from '#outreach/engagement/shared/contact-relationship.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';
import { trackingSummary, type TrackingSummary } from '#outreach/tracking/shared/tracking.ts';
import { linkedInOf, showLinkedIn } from '../linkedin/card.ts';
import { _ctFieldsCandidates, _ctFieldsManageSave } from './choice.ts';
import { _ctDetailsSave, contactForm } from './form.ts';
import { _hideField, _hideHint, saveHiddenFields, toggleHideFields } from './hide-fields.ts';
import { addCustomField } from './own-fields.ts';
import { reachLine } from './reach.ts';

/** What the card loads; on other pages the same keys hold what is known of an account. */
export interface Known {
  rel?: ContactRelationship | null;
  /** What became of the tracked mails to the person. */
  trk?: TrackingSummary | null;
}

const section = 'contact_details';

/** What is known of the person's standing, each a mark that can be hidden. */
export function _renderContactMeta({ rel, trk }: Known): Html | '' {
  const count = (number: number, word: string): Html | '' => (number ? html`<span class="grade">${word} <b>${number}</b></span>` : '');
  const all: readonly (readonly [key: string, drawn: Html | ''])[] = [
    [
      'ct_relationship',
      rel && rel.rating.score !== null ? on._scorePill('Relationship', rel.rating.letter, rel.rating.score, rel.rating.reason) : '',
    ],
    ['ct_power', rel?.power.tier ? on._scorePill('Power', rel.power.letter, rel.power.score) : ''],
    ['ct_engagement', rel ? on._engChip(rel.engagement) : ''],
    ['ct_tone', rel ? on._toneChip(rel.toneLabel) : ''],
    ['ct_opens', count(trk?.opens ?? 0, 'Opens')],
    ['ct_clicks', count(trk?.clicks ?? 0, 'Clicks')],
  ];
  const shown = all.map(([key, drawn]) => _hideField('contact', key, drawn)).filter(Boolean);
  return shown.length ? html`<p class="grades" id="contactMeta">${shown}</p>` : '';
}

/** The company or the partner that the person is filed under; one that is only named can be chosen. */
function company({ id, record }: CardContext): Html | '' {
  const name = firstText(record, 'company', 'partnerName');
  const companyId = firstText(record, 'companyId', 'partnerId');
  if (on._cardFieldHidden('contact', 'company')) return '';
  const press = companyId ? call('openCompanyById', companyId) : call('_ctMoveOpen', id);
  const move =
    companyId &&
    html`<span class="tools">${iconButton({ label: 'File under another company', icon: 'pencil', small: true, press: call('_ctMoveOpen', id) })}</span>`;
  return html`<div data-hide-key="company"><dt class="cut">Company</dt><dd class="cut"><button${attributes({ type: 'button', id: 'contactCompanyLink', class: 'link', onclick: press })}>${name || 'Choose…'}</button>${move}</dd></div>`;
}

export function renderContactViewMode(context: CardContext): Html {
  const rows = on._cardCoreRows(context, { except: ['email', 'phone', 'url', 'linkedinProfile', 'company'] });
  return html`${_hideHint('contact')}${reachLine(context)}${_renderContactMeta(context as Known)}<dl class="facts" id="contactViewMode">${company(context)}${rows}</dl>${on._zvCoreDesign('contact', context.record)?.body}`;
}

async function show(kind?: 'fields' | 'choice'): Promise<void> {
  if (kind) on._cardEditExpand([section], kind);
  else on._cardEditShrink([section]);
  await on._entityDetailRefresh();
}

/** Opens the form of the open contact's fields, or leaves it. */
export const toggleContactEdit = (editing: boolean): Promise<void> => show(editing ? 'fields' : undefined);

/** What can be done with the card, beside the editing of its fields. */
export function _ctDetailsMenu(button: Element, contactId: string): void {
  const record = on._entityDetailState?.record ?? {};
  const [profile, site] = [linkedInOf(record), normalizeUrl(firstText(record, 'url'))];
  openMenu(
    button,
    [
      { label: 'Choose the fields shown', icon: 'eye', run: () => show('choice') },
      { label: 'Show/hide fields on this contact', icon: 'eye', run: () => toggleHideFields('contact') },
      { label: 'Add a custom field', icon: 'plus', run: () => addCustomField() },
      { label: 'Arrange this card', icon: 'palette', run: () => on._clOpen('contact') },
      'line',
      { label: 'File under another company', icon: 'building', run: () => on._ctMoveOpen(contactId) },
      { label: 'Email addresses', icon: 'mail', run: () => on._contactEmailsModal(contactId) },
      { label: 'Write a message file', icon: 'file', run: () => on.generateOneEmail() },
      ...(profile ? [{ label: 'LinkedIn card', icon: 'user', run: () => showLinkedIn(profile) } as const] : []),
      ...(site ? [{ label: 'Preview the website', icon: 'globe', run: () => on.showSitePreview(site) } as const] : []),
      'line',
      { label: 'Delete this contact', icon: 'trash', danger: true, run: () => on._etDeleteOpen() },
    ],
    'Details',
  );
}

registerSection({
  type: section,
  label: 'Details',
  desc: 'How to reach the person, and what is known of them',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 6 },
  fits: ['contact'],
  tables: ['email', 'email_track', 'activity', 'note'],
  async loadEntity({ type, id, record }) {
    if (type !== 'contact') return {};
    const contactId = String(record.id || id);
    const [rel, trk] = await Promise.all([
      ask(contactRelationship, { contactId }),
      ask(trackingSummary, { entityType: 'contact', entityId: contactId }),
      on._cardDesignsLoad(),
    ]);
    const known: Known = { rel: rel.ok ? rel : null, trk: trk.ok ? trk : null };
    return known as object;
  },
  headerActions: (context) =>
    (!on._isMirror(context) &&
      iconButton({ label: 'More', icon: 'more', small: true, press: call('_ctDetailsMenu', element, context.id) })) ||
    '',
  editFields: () => toggleContactEdit(!on._cardEditing(section)),
  saveFields: () =>
    ({ choice: _ctFieldsManageSave, hide: saveHiddenFields, fields: _ctDetailsSave })[on._cardEditing(section) ?? 'fields'](),
  renderEntity(context) {
    const editing = on._cardEditing(section);
    if (editing === 'choice') return on._cardChoiceList('contact', _ctFieldsCandidates(context.record));
    return editing === 'fields' ? contactForm(context.id, context.record) : renderContactViewMode(context);
  },
});
