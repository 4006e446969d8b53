/** All that the window of a series can do, and which of its views it shows. */
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, tryAgain } from '#core/page/kit.ts';
import { closeOrAsk } from '#core/page/questions.ts';
import { byId, drawWith, isTyped, state } from './state.ts';
import { setupBody, setupActions, _zvZoneCampProduct } from './choices.ts';
import { previewBody, previewActions } from './one-mail.ts';
import { runBody, runActions } from './series.ts';

export { _zvZoneCampChange, _zvZoneCampDisarm, _zvZoneCampProduct, _zvZoneCampStart } from './choices.ts';
export {
  _zvZoneCampBack,
  _zvZoneCampEditMail,
  _zvZoneCampPrev,
  _zvZoneCampSaveMail,
  _zvZoneCampStay,
  _zvZoneCampTyped,
  _zvZoneCampUnedit,
} from './one-mail.ts';
export { _zvZoneCampDo, _zvZoneCampNow } from './series.ts';

export function _zvZoneCampClose(): void {
  byId<HTMLDialogElement>('zvZcModal')?.close();
}

export async function _zvZoneCampLeave(): Promise<void> {
  const dialog = byId<HTMLDialogElement>('zvZcModal');
  if (dialog) await closeOrAsk(dialog, isTyped());
}

drawWith(() => {
  const [body, actions, { setup, mail, error, changing }] = [byId('zvZcBody'), byId('zvZcActs'), state];
  if (!body || !actions) return;
  const close = button({ label: 'Close', press: call('_zvZoneCampLeave') });
  const campaign = changing ? null : setup?.campaign;
  const [words, acts]: [Html, Html] =
    !setup || error
      ? [
          empty({ text: error || 'Could not read the zone.', action: tryAgain(call('_zvZoneCampOpen', state.id)), alert: true }),
          html`<span class="grow"></span>`,
        ]
      : mail
        ? [previewBody(mail), previewActions(mail)]
        : campaign
          ? [runBody(campaign, setup), runActions(campaign)]
          : setup.eligible
            ? [setupBody(setup), setupActions(setup)]
            : [empty({ text: setup.why }), html`<span class="grow"></span>`];
  body.innerHTML = words.text;
  actions.innerHTML = html`${close}${acts}`.text;
  _zvZoneCampProduct();
});
