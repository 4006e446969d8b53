import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { rebuildSpotlight } from '../../shared/mac.ts';

/** Writes anew what the Mac's search finds companies and people by, and says how it went. */
export async function _zvSpotlightRebuild(): Promise<void> {
  const answer = await ask(rebuildSpotlight, {});
  if (!answer.ok) showToast({ kind: 'error', title: 'Could not write the stubs', msg: answer.error });
  else if ('disabled' in answer)
    showToast({ kind: 'info', title: 'Spotlight stubs are off', msg: 'Turn them on in Settings → Vault (spotlightStubs).' });
  else
    showToast({
      kind: 'success',
      title: 'Spotlight stubs written',
      msg: `${answer.companies} companies, ${answer.contacts} contacts → ${answer.root}`,
    });
}
