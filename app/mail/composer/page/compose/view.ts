import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { type ReplyStyle, replyStyles } from '../../shared/compose.ts';
import { byId, composerBody } from '../editor/dom.ts';
import { formatTools, tool } from '../editor/toolbar.ts';
import { drawerId, statusLine } from '../state.ts';
import { _mailFromPickerHtml } from './recipients.ts';

export interface ViewOptions {
  hash: string;
  title: string;
  inDrawer: boolean;
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  fromAccount: string;
  style: ReplyStyle;
}

function head({ title, inDrawer }: ViewOptions): Html {
  const size = inDrawer
    ? button({ label: 'GO BIG!', small: true, kind: 'quiet', press: call('_composeGoBig'), more: { id: 'zvGoBigBtn' } })
    : iconButton({ label: 'Taller editor', icon: 'expand', small: true, press: call('_mailComposeGrow') });
  const minimise = iconButton({
    label: 'Minimise',
    icon: 'minus',
    small: true,
    press: inDrawer ? call('_composeMinimize') : call('_composeMinimizeInline'),
  });
  const popOut = iconButton({ label: 'Open in its own window', icon: 'external', small: true, press: call('_zvComposePopOut', element) });
  return html`<header><h2>${title}</h2><span class="grow"></span>${!on._zvComposeFrame && [size, minimise, popOut]}
    ${iconButton({ label: 'Close', icon: 'close', small: true, press: call('_inboxComposeClose') })}</header>`;
}

function recipients(label: 'To' | 'Cc' | 'Bcc', given: string, end?: Html): Html {
  const more = {
    id: `inbCmp${label}2`,
    role: 'combobox',
    'aria-expanded': 'false',
    'aria-controls': 'inbEmailACPop',
    spellcheck: 'false',
    onkeydown: call('_inbEmailACKey', event, element),
    onblur: call('_inbEmailACHide'),
  };
  return field({ label, value: given, input: call('_inbEmailAC', element), more, ...(end && { end }) });
}

export function _mailShowBcc(pressed: HTMLElement): void {
  byId('inbCmpBccRow')?.removeAttribute('hidden');
  byId('inbCmpBcc2')?.focus();
  pressed.remove();
}

function envelope({ to, cc, bcc, subject, fromAccount }: ViewOptions): Html {
  const addBcc = bcc ? undefined : button({ label: 'Bcc', small: true, kind: 'quiet', press: call('_mailShowBcc', element) });
  return html`<div class="composer-fields">
    ${_mailFromPickerHtml('', fromAccount)}${recipients('To', to)}${recipients('Cc', cc, addBcc)}
    <div id="inbCmpBccRow" ${!bcc && 'hidden'}>${recipients('Bcc', bcc)}</div>
    ${field({ label: 'Subject', value: subject, more: { id: 'inbCmpSubj2' } })}
  </div>`;
}

function foot({ hash, style }: ViewOptions): Html {
  const styles = replyStyles.map(
    (one) => html`<option${attributes({ value: one, selected: one === style })}>Style: ${capital(one)}</option>`,
  );
  return html`<footer role="none">
    <div class="composer-acts">
      ${button({ label: 'Send', kind: 'primary', press: call('_mailComposeSend'), more: { id: 'inbCmpSend2', title: 'Send (Ctrl or ⌘ + Enter)' } })}
      ${iconButton({ label: 'Attach', icon: 'paperclip', press: call('_mailAttachMenu', element) })}
      ${button({ label: 'Generate', icon: 'sparkle', press: call('_mailGenerate', hash, element) })}
      <span class="grow"></span>
      ${button({ label: 'Discard', kind: 'quiet', press: call('_mailComposeDiscard') })}
      ${button({ label: 'Save as Draft', kind: 'quiet', press: call('_inboxComposeClose', true) })}
    </div>
    <p id="${statusLine}" role="status"></p>
    <div class="composer-style">
      ${checkbox({ label: 'Threaded', checked: style !== 'raw', change: call('_inboxQuoteSync', hash, element), more: { id: 'inbCmpQuote' } })}
      <select id="inbCmpStyle" class="rte-select" aria-label="Reply style" onchange="${call('_zvReplyStyleSet', value)}">${styles}</select>
    </div>
  </footer>`;
}

export function viewHtml(options: ViewOptions): Html {
  const body = {
    id: composerBody,
    class: 'rte-body',
    contenteditable: 'true',
    role: 'textbox',
    'aria-multiline': 'true',
    'aria-label': 'Message',
    onclick: call('_rteLeaveQuote', event),
    oncontextmenu: call('_evtInsertMenuAt', event, composerBody),
  };
  const insert = button({
    label: 'Insert',
    icon: 'plus',
    small: true,
    press: call('_evtInsertMenuOpen', event, composerBody, false),
    more: { onmousedown: call('_rteKeepFocus', event), title: 'Names, lists and more: also by typing {{' },
  });
  const offer = button({
    label: 'Offer times',
    icon: 'clock',
    small: true,
    press: call('_zvOfferTimes'),
    more: { onmousedown: call('_rteKeepFocus', event), title: 'Open times of your booking page, each with a link that books it' },
  });
  // The toolbar stands under the editor, so that Tab leads from the subject into the text.
  return html`<section class="composer" aria-label="${options.title}">
    ${head(options)}${envelope(options)}
    <div${attributes(body)}></div>
    <div id="inbCmpAtts" hidden></div><input id="inbCmpFiles" type="file" multiple hidden onchange="${call('_mailAttachFiles', element)}" />
    <div class="rte-toolbar">
      ${formatTools(composerBody)}${tool('Link', 'link', call('_inbRteLink'))}${tool('Picture', 'image', call('_imgInsFrom', event, composerBody))}
      <span class="grow"></span>${offer}${insert}
    </div>
    ${foot(options)}
  </section>`;
}

/** Makes the editor taller, or as it was. */
export function _mailComposeGrow(): void {
  const editor = byId(composerBody);
  if (!editor) return;
  const isBig = editor.dataset['big'] !== '1';
  editor.dataset['big'] = isBig ? '1' : '0';
  Object.assign(editor.style, isBig ? { minHeight: '320px', maxHeight: '70vh' } : { minHeight: '170px', maxHeight: '340px' });
  byId(drawerId)?.style.setProperty('width', isBig ? 'min(860px,96vw)' : 'min(560px,92vw)');
}
