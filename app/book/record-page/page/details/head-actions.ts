import { call, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { iconButton } from '#core/page/kit/button.ts';
import type { CardContext } from '#core/page/sections.ts';
import { displayName } from '#book/records/shared/record-name.ts';

function action(label: string, title: string, icon: IconKey, press: Call): Html {
  return iconButton({ label, icon, small: true, press, more: { title } });
}

/** Opens the designer of the card. */
export function designButton(type: string, title = 'Arrange this card — hero fields, groups, widths'): Html {
  return action('Design', title, 'palette', call('_clOpen', type));
}

/** What can be done with the details of a record of one's own types: what its kind offers, then what all have. */
export function detailsActions({ type, id, record }: CardContext): Html {
  const ofEvent = on._edtEventHeaderBtns?.(record);
  const name = displayName(type, record).replaceAll('"', '');
  return html`${ofEvent}
    ${action('Share Account', 'Share this record with a teammate', 'share', call('_accountShare', type, record.id || id, name))}
    ${on._crResearchBtn({ type, id })}
    ${action('Edit', 'Edit details', 'pencil', call('_edtDetailsEdit'))}
    ${action('Fields', 'Add or hide fields', 'rows', call('_ceDvManageFieldsFromEngine'))}
    ${type === 'partner' && action('Make it a company', 'An ordinary company again', 'building', call('convertToCompany', id, name))}
    ${designButton(type)}`;
}
