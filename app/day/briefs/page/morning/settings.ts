/** How drafts are written overnight, and what every new one follows. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog, textArea, toggle } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';

const input = <Kind extends Element = HTMLInputElement>(id: string): Kind | null => document.querySelector<Kind>(`#${id}`);

const guidance = (): HTMLTextAreaElement | null => input<HTMLTextAreaElement>('briefGuidanceText');

/** Opens once the settings are read: the switch and the time are saved as they are set, also one that was not known yet. */
export async function _briefSettingsOpen(): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) return void showToast({ kind: 'error', title: 'Could not read the settings', msg: String(config.error) });
  const { briefAutoDraft = true, briefTime: value, followupGuidance } = config;
  const save = call('_briefSaveAutoDraft');
  const dialog = openDialog({
    id: 'briefSettings',
    title: 'Drafts overnight',
    width: 520,
    body: html`${toggle({ label: 'Draft follow-ups overnight for people who are hot', checked: briefAutoDraft, change: save, more: { id: 'briefAutoDraftChk' } })}
      ${field({ label: 'Ready by', type: 'time', value, change: save, more: { id: 'briefTimeInp' } })}
      ${textArea({ label: 'What every new draft follows', value: followupGuidance, rows: 4, over: true, full: true, more: { id: 'briefGuidanceText', placeholder: 'Short. No “just checking in”. Offer a call on Thursdays.' } })}
      <p class="muted">Nothing is sent by itself: each draft waits for your press.</p>`,
    actions: [
      button({ label: 'Close', press: call('_dialogClose', element) }),
      button({ label: 'Save guidance', kind: 'primary', press: call('_briefSaveGuidance') }),
    ],
  });
  keepsTyped(dialog, () => guidance()?.value !== guidance()?.defaultValue);
  await on._cfgShown('briefSettings', overnight());
}

const overnight = () => ({
  briefAutoDraft: input('briefAutoDraftChk')?.checked ?? true,
  briefTime: input('briefTimeInp')?.value ?? '',
});

export async function _briefSaveAutoDraft(): Promise<void> {
  const given = overnight();
  const { briefAutoDraft } = given;
  const answer = await on._cfgStore('briefSettings', given);
  if (answer.ok) showToast({ kind: 'success', title: `Overnight pre-drafting ${briefAutoDraft ? 'on' : 'off'}` });
  else showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
}

export async function _briefSaveGuidance(): Promise<void> {
  const followupGuidance = guidance()?.value ?? '';
  const answer = await ask(writeConfig, { followupGuidance });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
  const text = guidance();
  if (text) text.defaultValue = followupGuidance;
  showToast({ kind: 'success', title: 'Guidance saved', msg: 'New drafts will follow it.' });
}
