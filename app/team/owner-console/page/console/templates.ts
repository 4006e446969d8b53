import { drawInto, say } from '#core/page/form-lines.ts';
import { call, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, select, textArea } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import type { MessageTemplates } from '../../shared/config.ts';
import { ownerTemplates, saveTemplates } from '../../shared/owner-routes.ts';
import { _custFillTemplatePicker } from './customers.ts';
import { ownerAsk } from './owner-ask.ts';

const mount = 'ownerTemplatesMount';
export let _tplDefaults: MessageTemplates = {};
export let _tplCats: string[] = [];
export let _tplWork: MessageTemplates = {};
export let _tplCat: string = '';
export let _tplSecret: string = '';

/** As they were read or saved last. */
let saved = '';

export async function _renderTemplates(secret: string): Promise<void> {
  _tplSecret = secret;
  const answer = await ownerAsk(ownerTemplates, {}, secret);
  // What is being written stays when the console is read again.
  _tplCommit();
  if (document.getElementById('tplMsg') && JSON.stringify(_tplWork) !== saved) return;
  if (!answer.ok) return drawInto(mount, html`<p class="late">Failed to load templates.</p>`);
  _tplDefaults = answer.defaults ?? {};
  _tplCats = answer.categories ?? Object.keys(answer.merged);
  _tplWork = structuredClone(answer.merged);
  saved = JSON.stringify(_tplWork);
  if (!_tplCats.includes(_tplCat)) _tplCat = _tplCats[0] ?? 'invite';
  _tplRender();
}

export function _tplRender(): void {
  const one = ({ label, subject, body }: MessageTemplates[string][number], at: number): Html => html`<fieldset class="own-fields">
    ${field({ label: 'Name', value: label, over: true, more: { id: `tpl_label_${at}` } })}
    ${field({ label: 'Subject', value: subject, over: true, more: { id: `tpl_subj_${at}` } })}
    ${textArea({ label: 'Text', value: body, rows: 4, over: true, more: { id: `tpl_body_${at}` } })}
    ${button({ label: 'Remove', kind: 'quiet', small: true, press: call('_tplDrop', at) })}
  </fieldset>`;
  drawInto(
    mount,
    html`${select({ label: 'For', value: _tplCat, over: true, choices: _tplCats.map((key) => ({ value: key, label: capital(key) })), change: call('_tplPick', value) })}
      ${(_tplWork[_tplCat] ?? []).map(one)}
      <div class="row own-acts">
        ${button({ label: 'Add a template', icon: 'plus', small: true, press: call('_tplAdd') })}${button({ label: 'Save', small: true, press: call('_tplSave') })}
        <span id="tplMsg" class="says" role="status"></span>
      </div>`,
  );
}

/** Takes over what stands in the fields; a field that isn't there leaves its text alone. */
export function _tplCommit(): void {
  for (const [at, template] of (_tplWork[_tplCat] ?? []).entries()) {
    const parts = { label: 'label', subj: 'subject', body: 'body' } as const;
    for (const [id, key] of Object.entries(parts) as [keyof typeof parts, 'label' | 'subject' | 'body'][]) {
      const control = document.getElementById(`tpl_${id}_${at}`) as HTMLInputElement | HTMLTextAreaElement | null;
      if (control) template[key] = control.value;
    }
  }
}
export function _tplPick(category: string): void {
  _tplCommit();
  _tplCat = category;
  _tplRender();
}
export function _tplAdd(): void {
  _tplCommit();
  (_tplWork[_tplCat] ??= []).push({ label: '', subject: '', body: '' });
  _tplRender();
}
export function _tplDrop(at: number): void {
  _tplCommit();
  _tplWork[_tplCat]?.splice(at, 1);
  _tplRender();
}

export async function _tplSave(): Promise<void> {
  _tplCommit();
  say('tplMsg', 'Saving…');
  const store = structuredClone(_tplWork);
  const answer = await ownerAsk(saveTemplates, { store }, _tplSecret);
  if (!answer.ok) return say('tplMsg', answer.error || 'Failed.', 'late');
  saved = JSON.stringify(store);
  say('tplMsg', 'Saved — live across the fleet on next heartbeat.', 'ok');
  await _custFillTemplatePicker();
}
