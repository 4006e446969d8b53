import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, select } from '#core/page/kit.ts';
import { agree } from '#core/page/agree.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { deleteProposal, proposalSheet, type SavedVersion, saveProposal, type Saving } from '../../shared/proposal.ts';
import { _PP, type Builder, contentOf, tell } from './state.ts';

export function _ppVersionsHtml(): Html {
  const { version = 0, used, data } = _PP ?? {};
  const versions = data?.versions ?? [];
  if (!versions.length) return html`<span class="muted">Not saved yet — the first save is v1.</span>`;
  const saved = versions.map(({ v, at, lineCount, used: isSent }) => ({
    value: String(v),
    label: `v${v} · ${nearDay(at)} · ${counted(lineCount, 'line')}${isSent ? ' · sent' : ''}`,
  }));
  const choices = version ? saved : [{ value: '', label: 'Not saved' }, ...saved];
  const next = Math.max(...versions.map(({ v }) => v)) + 1;
  const why = `This version has been inserted, downloaded or filed. Saving makes v${next} instead of rewriting a document somebody holds.`;
  const remove = (label: string, which: number | '*', title: string): Html =>
    button({ label, small: true, press: call('_ppDelVersion', which), more: { title } });
  return html`${select({ label: 'Version', bare: true, value: version || '', choices, change: call('_ppOpenVersion', value), more: { title: 'Open a saved version' } })}
    ${version > 0 && remove(`Delete v${version}`, version, `Delete v${version} from this deal`)}
    ${versions.length > 1 && remove('Delete all', '*', 'Delete every saved version — the next save starts again at v1')}
    ${used && html`<span class="soon sm" title="${why}">sent — edits become a new version</span>`}`;
}

/** Paints the strip alone, so that what is being typed stays. */
export async function _ppRefreshVersions(): Promise<void> {
  const builder = _PP;
  const sheet = builder && (await ask(proposalSheet, { oppId: builder.oppId }));
  if (!builder || builder !== _PP) return;
  if (sheet?.ok) builder.data.versions = sheet.versions;
  builder.used = builder.data.versions.some(({ v, used }) => v === builder.version && used);
  drawInto('ppVerWrap', _ppVersionsHtml());
}

async function showChange({ oppId }: Builder): Promise<void> {
  await Promise.all([_ppRefreshVersions(), on.loadEntity('opportunity', oppId)]);
}

/** The one way in which the builder saves, so that all its actions land on the same version. */
export async function _ppSaveVersion(how: Omit<Saving, 'version'> = {}): Promise<SavedVersion | Refused> {
  const builder = _PP;
  if (!builder) return { ok: false, error: 'No quote is open.' };
  const { oppId, lines, opts, version, at } = builder;
  const saved = contentOf(builder);
  const refined = how.newVersion || !version ? { version: '' } : { version: String(version), ...(at && { at }) };
  const answer = await ask(saveProposal, { oppId, lines, opts, ...refined, ...how });
  if (!answer.ok) return answer;
  Object.assign(builder, { version: answer.version, at: answer.at, used: answer.used, saved });
  // What was typed meanwhile is in the next document.
  if (contentOf(builder) === saved) builder.html = answer.html;
  return answer;
}

/** Saves, and then does what the version was saved for; one such action at a time. A failure shows in the status line. */
export async function saveThen(how: Omit<Saving, 'version'>, then: (saved: SavedVersion, builder: Builder) => unknown): Promise<void> {
  const builder = _PP;
  if (!builder) return;
  if (builder.isBusy) return tell('One moment: what you pressed before is still under way.');
  builder.isBusy = true;
  tell('Saving…');
  const act = async (): Promise<boolean> => {
    const saved = await _ppSaveVersion(how);
    if (!saved.ok) tell(saved.error || 'Save failed', 'late');
    else if (builder === _PP) await then(saved, builder);
    return saved.ok;
  };
  try {
    // The next action need not wait until the page behind has caught up.
    if (await act().finally(() => (builder.isBusy = false))) await showChange(builder);
  } catch (error) {
    tell(error instanceof Error ? error.message : String(error), 'late');
  }
}

export function _ppSave(asNew = false): Promise<void> {
  const { version: before = 0, used } = _PP ?? {};
  return saveThen({ newVersion: asNew }, ({ version }) => {
    const isOthers = !asNew && !used && before > 0 && version !== before;
    tell(`Saved as v${version}.${isOthers ? ` v${before} was changed elsewhere meanwhile, and stays as it is there.` : ''}`, 'ok');
  });
}

export async function _ppDelVersion(which: number | '*', force = false): Promise<void> {
  const builder = _PP;
  const all = which === '*';
  const question = all ? 'Delete EVERY saved version of this quote? The next one you save starts again at v1.' : `Delete v${which}?`;
  if (!builder || (!force && !(await agree(question, 'Delete')))) return;
  tell('Deleting…');
  const answer = await ask(deleteProposal, { oppId: builder.oppId, v: all ? '' : String(which), all, force });
  if ('needsForce' in answer) {
    tell('');
    if (await showConfirm('Delete it from the deal anyway?', [answer.error], 'Delete')) await _ppDelVersion(which, true);
    return;
  }
  if (!answer.ok) return tell(answer.error || 'Could not delete', 'late');
  if (answer.removed.includes(builder.version)) builder.version = 0;
  tell(`${answer.removed.map((v) => `v${v}`).join(', ')} deleted.${answer.left ? '' : ' The next save starts at v1.'}`, 'ok');
  await showChange(builder);
}
