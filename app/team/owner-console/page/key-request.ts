import { ask, noServer } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { requestKey, type KeyKind } from '../shared/owner-routes.ts';
import { supportAddress } from '../shared/support-address.ts';

/** Asks the maker for a key that the user need not pay for. */
export async function _requestApiKey(kind: KeyKind): Promise<void> {
  const name = kind === 'lighthouse' ? 'PageSpeed (Lighthouse) key' : 'OpenAI key';
  const answer = await ask(requestKey, { kind });
  if (answer.ok) {
    showToast({
      kind: 'success',
      title: 'Request sent to zovira',
      msg: `Your ${name} request was emailed to zovira and will be provisioned shortly.`,
    });
    return;
  }
  const directly = `Please try again, or email ${supportAddress} directly.`;
  const msg = answer.error === noServer ? `Network error. ${directly}` : answer.error || directly;
  showToast({ kind: 'error', title: 'Could not send request', msg });
}
