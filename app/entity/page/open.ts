import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { button } from '#core/page/kit/button.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { call } from '#core/page/handlers.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { oneRecord } from '#records/shared/record-routes.ts';

export const hostPanel = 'record';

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

async function readRecord(type: string, id: string): Promise<AnyRecord | undefined> {
  const answer = await ask(oneRecord, { type: type as TableName, id });
  return answer.ok ? answer.record : undefined;
}

/** Opens the page of a record from anywhere in the app. */
export async function _openEntityPage(type: string, id: string, record?: Partial<AnyRecord>): Promise<void> {
  on._navTrack({ kind: 'entity', type, id });
  const mount = showHost();
  if (!mount) return;
  const found = record ? { ...record, id } : await readRecord(type, id);
  if (found) return on.renderEntityDetail(type, id, found, mount);
  const back = button({ label: 'Go back', small: true, press: call('_navGoBack') });
  mount.innerHTML = empty({ text: 'This record is not there any more.', action: back, alert: true }).text;
}
