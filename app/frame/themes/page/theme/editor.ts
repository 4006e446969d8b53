import './editor.css';
import { call, expose, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, pageHead, select } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import * as handlers from './edits.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

/** The page on which people make their own theme. */
export function openEditor(place: HTMLElement): void {
  const actions = [
    html`<span id="themeSaveStatus" class="muted" role="status" hidden>✓ Applied</span>`,
    button({ label: 'Delete', icon: 'trash', press: call('deleteThemeTemplate') }),
    button({ label: 'Reset', icon: 'undo', press: call('resetThemeToDefault') }),
    button({ label: 'Save as…', icon: 'save', press: call('_themeSaveAndWear') }),
    button({ label: 'Apply', kind: 'primary', press: call('applyThemeEdits') }),
  ];
  const frame = html`${pageHead({ title: 'Your own theme', actions })}
    <div class="theme-editor">
      <div class="theme-lines">
        ${select({ label: 'Theme', choices: [], change: call('loadThemeTemplate', value), more: { id: 'themeTemplateSelect' } })}
      </div>
      <div id="themeEditorGrid"></div>
    </div>`;
  rewrite(place, frame);
  handlers.showThemeFields();
}
