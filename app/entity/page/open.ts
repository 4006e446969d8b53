import { button } from '#core/page/kit/button.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { call, on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { endEditing } from './editing.ts';
import { closePreview } from './preview.ts';
import { readRecord } from './reload.ts';

export const hostPanel = 'record';

const listPages: { readonly [type: string]: string } = { company: 'companies', contact: 'allcontacts', opportunity: 'opportunities' };
let opened = '';

/** The page that lists the records like the one that is open. */
export function listPage(): string {
  return listPages[opened] ?? `custom:${opened}`;
}

/** The place of record pages; it is there once its panel has been shown. */
export function viewEntityDetail(): HTMLElement | null {
  return document.getElementById('viewEntityDetail');
}

/** Puts the place of record pages in view. That is no visit of a page: neither history nor mode has a say in it. */
function showHost(): HTMLElement | null {
  const suppressed = on._navSuppress;
  on._navSuppress = true;
  on._zvPanelHostSwitch = true;
  try {
    void on.switchPanel(hostPanel);
  } finally {
    on._navSuppress = suppressed;
    on._zvPanelHostSwitch = false;
  }
  return viewEntityDetail();
}

/** Opens the page of a record from anywhere in the app. */
export async function _openEntityPage(type: string, id: string, record?: Partial<AnyRecord>): Promise<void> {
  on._navTrack({ kind: 'entity', type, id });
  opened = type;
  closePreview();
  endEditing();
  const mount = showHost();
  if (!mount) return;
  const found = record ? { ...record, id } : await readRecord(type, id);
  if (found) return on.renderEntityDetail(type, id, found, mount);
  const back = button({ label: 'Go back', small: true, press: call('_navGoBack') });
  mount.innerHTML = empty({ text: 'This record is not there any more.', action: back, alert: true }).text;
}

/** Opens a record that another names. */
export function _entityOpenLinked(type: string, id: string): Promise<void> {
  return on._openEntityPage(type, id);
}

export function _entityOpenContact(contactId: string): Promise<void> {
  return on._openEntityPage('contact', contactId);
}
