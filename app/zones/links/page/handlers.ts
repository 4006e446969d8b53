import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { claimName, releaseName, type LinkKind } from '../shared/named.ts';

/** Asks for the name at which a published page is reached, and takes it; true once the page's address has changed. */
export async function _linkNameAsk(kind: LinkKind, id: string, before: string = ''): Promise<boolean> {
  const hint = `Letters, numbers and dashes. Invites, emails and copied links use it from then on; links that went out keep working.${before && ' Leave it empty to go back to the address without a name; links with the name stop working then.'}`;
  let typed = before;
  for (;;) {
    const answered = (await _zvAskP('Name this link', typed, { ok: 'Save', placeholder: 'spring-open-house', hint }))?.trim();
    if (answered === undefined || answered === before) return false;
    const answer = await (answered ? ask(claimName, { kind, id, name: answered }) : ask(releaseName, { kind, id }));
    if (answer.ok) {
      on.showToast({ kind: 'success', title: answered ? 'The link has its name' : 'The name was given back', msg: answer.url });
      return true;
    }
    on.showToast({ kind: 'error', title: 'The link keeps its address', msg: answer.error });
    typed = answered;
  }
}
