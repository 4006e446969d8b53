// "From your account": which data of the record a zone shows, and the ways to put more of it there.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pill } from '#core/page/kit.ts';
import { importReport } from '#zones/hub/shared/component.ts';
import { readPrefill, type Prefill } from '../../shared/routes.ts';
import { shapeLabels } from '../add-data/shapes.ts';
import { editors } from '../kinds.ts';
import { _roomState, chooseFile, editBlock, tell, zoneKey } from '../state.ts';

function pickerRow(id: string, one: Prefill['components'][number], picked: readonly string[]): Html {
  const day = one.generatedAt && new Date(one.generatedAt).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
  const name = [one.title || 'Component', one.provider].filter(Boolean).join(' · ');
  return html`<label class="tick rb-pick"><input type="checkbox" class="chk" ${picked.includes(one.id) && 'checked'} onchange="${call('_rbComponent', id, one.id, checked)}" />
    <span class="grow cut">${name}</span>${pill(shapeLabels[one.kind] ?? one.kind, 'muted')}${day && html`<span class="sm muted"> · ${day}</span>`}${one.scope === 'aud' && pill('only for chosen readers', 'muted')}</label>`;
}

export function _rbComponent(id: string, componentId: string, isOn: boolean): void {
  editBlock(id, (block) => {
    block.componentIds = [...(block.componentIds ?? []).filter((one) => one !== componentId), ...(isOn ? [componentId] : [])];
  });
}

export async function _rbRefreshComponents(): Promise<void> {
  const state = _roomState;
  const answer = await ask(readPrefill, zoneKey());
  if (!answer.ok || state !== _roomState) return;
  state.pf.components = answer.components;
  on._rbRender();
}

export function _rbOpenAddData(): void {
  const { companyId, entityType, pf } = _roomState;
  if (companyId) void on.openAddData(entityType || 'company', companyId, pf.company?.name, '', _rbRefreshComponents);
}

/** Turns the sections of a report into scorecards of the record. */
export function _rbCompImport(pressed: HTMLButtonElement): void {
  chooseFile('.json,.rtf,.txt,application/json', async (file) => {
    const [state, done] = [_roomState, atWork(pressed, 'Importing…')];
    try {
      const sent = { entityType: state.entityType || 'company', entityId: state.companyId, text: await file.text() };
      const answer = await ask(importReport, sent);
      if (!answer.ok) throw new Error(answer.error || 'Unknown error');
      state.pf.components = answer.components;
      tell('success', 'Report imported', answer.created.join(' · ') || 'No sections found');
      if (state === _roomState) on._rbRender();
    } catch (error) {
      tell('error', 'Import failed', (error as Error).message);
    } finally {
      done();
    }
  });
}

editors.set('component', {
  draw: ({ componentIds = [] }, id) => {
    const { components } = _roomState.pf;
    const rows = components.map((one) => pickerRow(id, one, componentIds));
    return html`${rows.length ? rows : html`<p class="hint">This account holds no such data yet.</p>`}
      <div class="rb-choices">${button({ label: 'Add data', icon: 'plus', kind: 'line', small: true, press: call('_rbOpenAddData') })}
      ${button({ label: 'Import a report…', small: true, press: call('_rbCompImport', element) })}</div>`;
  },
});
