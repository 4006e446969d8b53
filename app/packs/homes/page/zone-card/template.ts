/** The sections with which a new Rudi Zadu begins, taken from one that the user laid out. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { reusable } from '#zones/builder/shared/templates.ts';
import { saveZoneTemplate } from '../../shared/buyer-zone.ts';
import { byId } from '../zone-edit/find.ts';

function note(content: string | Html, isBad = false): void {
  const line = byId('rbTplNote');
  if (line) Object.assign(line, { innerHTML: html`${content}`.text, className: `sm ${isBad ? 'late' : 'muted'}` });
}

/** What belongs to one household, such as its inspections, stays out. */
export async function _bzTemplateSave(): Promise<void> {
  const shown = reusable(on._roomBlocksPayload([], []).blocks ?? []);
  const blocks = shown.map(({ id: _id, audIds: _readers, ...block }) => (block.kind === 'bz_inspections' ? { ...block, rows: [] } : block));
  const answer = await ask(saveZoneTemplate, { blocks });
  if (!answer.ok) return note(`Not saved: ${answer.error}`, true);
  const back = button({ label: 'Back to the default', small: true, kind: 'quiet', press: call('_bzTemplateReset') });
  note(html`Saved — new Rudi Zadus start like this. ${back}`);
  on.showToast({ kind: 'success', title: 'Template saved', msg: 'Every new Rudi Zadu starts laid out like this one.' });
}

export async function _bzTemplateReset(): Promise<void> {
  const answer = await ask(saveZoneTemplate, { reset: true });
  if (!answer.ok) return note(answer.error, true);
  note('New Rudi Zadus start from the default six blocks.');
}
