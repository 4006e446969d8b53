import { ask } from '#core/page/ask.ts';
import { isIcon } from '#core/page/icons/icon.ts';
import { _etPickIcon } from '#core/page/icons/picker.ts';
import { showToast } from '#core/page/toast.ts';
import { draftType } from '#ai/models/shared/draft-type.ts';
import { _etShowKinds, _etSuggest, find, setRelatedCards, tickCapabilities } from './editor.ts';

/** Has an AI propose the type that the user describes; nothing is stored before they save it. */
export async function _etAiDraft(): Promise<void> {
  const asked = find('etAiDesc');
  const description = asked?.value.trim() ?? '';
  if (!description) return void showToast({ kind: 'error', title: 'Describe your entity first' });
  const say = (text: string): void => {
    const line = find<HTMLElement>('etAiStatus');
    if (line) line.textContent = text;
  };
  say('Thinking…');
  const answer = await ask(draftType, { description });
  // The editor may stand on another type by now.
  if (!asked?.isConnected) return;
  if (!answer.ok) {
    say('');
    return void showToast({ kind: 'error', title: answer.error || 'AI failed' });
  }
  const { type, label, labelSingular, icon, description: about, fields, capabilities, relatedCards } = answer.def;
  const texts = { etType: type, etLabel: label, etLabelSingular: labelSingular, etDesc: about, etFields: fields.join(', ') };
  for (const [id, value] of Object.entries(texts)) {
    const control = find(id);
    if (control) control.value = value;
  }
  _etPickIcon(isIcon(icon) && icon !== 'logo' ? icon : 'grid');
  tickCapabilities(capabilities);
  setRelatedCards(relatedCards);
  _etSuggest();
  _etShowKinds();
  const cards = relatedCards.map((card) => `${card.label} → ${card.targetType}`).join(', ');
  say(cards ? `Drill-downs: ${cards}` : 'Draft ready — review & create');
  showToast({ kind: 'success', title: 'AI drafted your entity' });
}
