import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, type ButtonOptions } from '#core/page/kit.ts';
import { _listTypeIsListish } from '#book/lists/shared/list-type.ts';
import { _edtDef } from '../types.ts';

const deleteButtons: { readonly [type: string]: string } = {
  company: 'companyDeleteBtn',
  contact: 'allContactDeleteBtn',
  opportunity: 'oppDeleteBtn',
};

export function isList(type: string): boolean {
  return _listTypeIsListish(type, _edtDef(type) ?? { type });
}

/** The types whose records the Mapper can place. */
export const isOnMap = (type: string): boolean =>
  ['company', 'partner', 'contact', 'lead', 'opportunity', 'marketing_event', 'on_market', 'property'].includes(type);

/** What can be done with the ticked rows of a type. */
export function selectionActions(type: string): Html {
  const actions: (ButtonOptions | false)[] = [
    { label: 'Edit field', icon: 'pencil', press: call('openBulkUpdate', type) },
    { label: 'Tags', icon: 'tag', press: call('_etOpenTags', type) },
    isList(type) && { label: 'Add records', icon: 'plus', press: call('_ceAddRecordsToSelected') },
    { label: 'Add to list', icon: 'addlist', press: call('_etAddSelectedToList', type), more: { 'aria-label': '+ Add to list' } },
    type === 'company' && { label: 'Research', icon: 'sparkle', press: call('_coRuns', element), more: { 'aria-haspopup': 'menu' } },
    isOnMap(type) && { label: 'Map', icon: 'map', press: call('_etMapThese', type), more: { title: 'Shows them on the map' } },
    { label: 'Share', icon: 'share', press: call('_etShareSelected', type) },
    on._rsEnabled === true && {
      label: 'Team',
      icon: 'users',
      press: call('_rsFlagSelected', type),
      more: { title: 'Keep them to yourself, or share them' },
    },
    { label: 'Export', icon: 'download', press: call('_etExportPick', type) },
    type === 'contact' && { label: 'Email', icon: 'mail', press: call('openBulkEmailModal'), more: { title: 'A message file for each' } },
    type === 'contact' && { label: 'Enroll', icon: 'steps', press: call('openBulkEnrollModal'), more: { title: 'In a sequence' } },
    type === 'contact' && { label: 'Unenroll', icon: 'ban', press: call('openBulkUnenrollModal') },
    type === 'contact' && { label: 'Invite', icon: 'ticket', press: call('_contactInvite'), more: { title: 'To an event' } },
    type === 'contact' && { label: 'Retry bounced', icon: 'refresh', press: call('_contactRetryBounced') },
    { label: 'Delete', icon: 'trash', kind: 'danger', press: call('_etDeleteSelected', type), more: { id: deleteButtons[type] } },
  ];
  return html`${actions.map((action) => action && button(action))}`;
}
