import { call, element, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field, textArea } from '#core/page/kit.ts';
import { logoToken } from '#mail/mailbox/shared/signature.ts';
import * as editor from './editor.ts';
import * as logo from './logo.ts';
import './signature.css';

type Own = typeof editor & typeof logo;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [editor, logo]) expose(handlers);

export async function openSignature(place: HTMLElement): Promise<void> {
  const { signature = '', orgLogo = '', orgLogoUrl = '' } = await on._cfgRead();
  Object.assign(on, { _cachedSignature: signature, _cachedOrgLogo: orgLogo, _cachedOrgLogoUrl: orgLogoUrl });
  const small = { small: true, kind: 'line' } as const;
  place.innerHTML = card({
    title: 'Email signature',
    body: html`<div class="acts">
        <span id="orgLogoPreview" hidden><img id="orgLogoImg" alt="Your logo" /></span>
        <input type="file" id="orgLogoFile" accept="image/*" onchange="${call('_orgLogoUpload', element)}" hidden />
        ${button({ ...small, label: 'Upload a logo…', press: call('_orgLogoPick') })}
        ${button({ small: true, label: 'Remove', press: call('_orgLogoRemove'), more: { id: 'orgLogoRemoveBtn' } })}
        <span id="orgLogoStatus" role="status"></span>
      </div>
      ${field({ label: 'Or a hosted logo', type: 'url', change: call('_orgLogoUrlSave', element), more: { id: 'orgLogoUrl', placeholder: 'https://' } })}
      <p id="orgLogoUrlStatus" class="says" role="status"></p>
      <div id="sigEditorWrap">
        ${textArea({ label: 'Signature', bare: true, rows: 7, value: signature, input: call('_sigChanged'), more: { id: 'cfgSignature', placeholder: 'Type it, or paste one from another mail program' } })}
        <div id="sigPreview" ${!editor._sigPreviewVisible && 'hidden'}></div>
      </div>
      <div class="acts">
        ${button({ ...small, label: 'Logo', press: call('_sigInsertAtCursor', logoToken) })}
        ${button({ ...small, label: 'Web link', press: call('_sigLinkPop', element, false) })}
        ${button({ ...small, label: 'Mail link', press: call('_sigLinkPop', element, true) })}
        ${button({ small: true, label: 'Strip formatting', press: call('_sigStripFormatting') })}
        ${button({ small: true, icon: 'eye', label: editor._sigPreviewVisible ? ' Hide preview' : ' Preview', press: call('_sigPreviewToggle'), more: { id: 'sigPreviewToggleBtn' } })}
      </div>
      <p id="sigSaveStatus" class="says" role="status"></p>`,
  }).text;
  editor._sigWirePaste();
  logo._orgLogoRender();
}
