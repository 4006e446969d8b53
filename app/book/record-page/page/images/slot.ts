import { call, element, event } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { onMac } from '#core/page/on-mac.ts';

/** The picture of a record as a place to set it: pressed to choose a file, or dropped upon. */
function slot(mark: Html, title: string, onclick: Call, more: Record<string, unknown>): Html {
  return html`<button${attributes({ type: 'button', class: 'picture-slot', title, 'aria-label': title, onclick, ...more })}>${mark}</button>`;
}

const takesFiles = { ondragover: call('_zvSlotOver', event) };

/** Lets a file be dropped here. */
export function _zvSlotOver(over: DragEvent): void {
  over.preventDefault();
}

export function logoSlot(mark: Html, type: string, id: string, key: string): Html {
  return slot(mark, 'Choose or drop a logo', call('_zvLogoChoose', type, id, key), {
    ...takesFiles,
    ondrop: call('_zvLogoDrop', event, type, id, key),
  });
}

export function faceSlot(mark: Html, type: string, id: string, hasFace: boolean): Html {
  return slot(mark, hasFace ? 'Change the picture' : 'Choose or drop a picture', call('_zvFaceMenu', element, type, id, hasFace), {
    ...takesFiles,
    ondrop: call('_zvFaceDrop', event, type, id),
  });
}

/** A contact's picture stands apart from the record, with those who look after it. */
export function photoSlot(mark: Html, contactId: string, name: string): Html {
  const hint = `Picture — click to choose one, paste one you copied (${onMac ? '⌘V' : 'Ctrl+V'}), or drop a picture file on the circle. Zones that list this person show it.`;
  return slot(mark, hint, call('_zvContactPhoto', contactId), {
    id: 'contactAvatar',
    'data-photo-cid': contactId,
    'data-photo-name': name,
  });
}
